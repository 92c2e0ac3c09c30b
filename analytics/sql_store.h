#pragma once
#include "foundation/data/sqlite.h"
#include "platform/dispatch/process.h"

namespace dulm {

/// Posted without a sender after every opening, on the thread that opened.
inline constexpr const char* DZWSqlStoreDidOpenDatabaseNotification = "DZWSqlStoreDidOpenDatabaseNotification";

/// A database in the library folder that opens when it is needed, is made anew when it is damaged or has vanished (one that only
/// can't be read now stays), and keeps its statements prepared. Failures are logged. Lives on the library's thread.
class DZWSqlStore : public NSObject {
public:
    using Statement = std::shared_ptr<BVKSQLiteStatement>;
    static DZWSqlStore& sharedInstance() { return shared<DZWSqlStore>(); }
    explicit DZWSqlStore(const std::string& databaseName = "quembaanalytics-aux-v4.sql");
    const std::string databasePath;

    bool ensureOpenDatabase();
    void closeDatabase();
    bool closeAndDeleteDatabase();

    bool tableExists(const std::string& name);
    bool dropTableWithName(const std::string& name);
    uint64_t rowCountForTableWithName(const std::string& name);  // 0 when it fails

    Statement statementForQuery(const std::string& sql);  // kept for the next time: reset it after use
    void removeStatementForQuery(const std::string& sql) { statementCache_.erase(sql); }
    void finalizeAndClearStatements() { statementCache_.clear(); }  // none of them would run after a change of the tables
    Statement prepareSql(const std::string& sql);                   // not kept; null while the database isn't open
    int executeSql(const std::string& sql);                         // SQLiteDone when it has run
    std::optional<std::string> errorMessage() const;

private:
    Result<> openAndValidateDatabase();
    bool unlockFile();
    bool isOpenForTable(const std::string& name);

    std::shared_ptr<BVKSQLiteDatabase> database_;
    std::map<std::string, Statement> statementCache_;
};

}  // namespace dulm
