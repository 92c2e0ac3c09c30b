#pragma once
#include <optional>

#include "platform/base/result.h"
#include "platform/base/value.h"

struct sqlite3;
struct sqlite3_stmt;

namespace dulm {

/// The library's own result codes that callers meet; most operations answer one.
enum SQLiteCode : int {
    SQLiteOk = 0,
    SQLiteError = 1,
    SQLiteInternal = 2,
    SQLiteBusy = 5,
    SQLiteReadOnly = 8,
    SQLiteCorrupt = 11,
    SQLiteCantOpen = 14,
    SQLiteNotADatabase = 26,
    SQLiteMisuse = 21,  // also for a missing argument, and for a statement that is finalised already
    SQLiteRow = 100,
    SQLiteDone = 101,
};

/// One open connection to a database file. For one thread at a time.
///
///     auto database = BVKSQLiteDatabase::databaseWithPath(path);
///     if (!database) return database.error();  // its code is the library's
///     auto statement = BVKSQLiteStatement::statementWithSQL("SELECT name FROM nodes WHERE id = ?", *database);
///
/// A connection with the CF additions compares and maps texts by the rules of Unicode and of the user's language: in
/// UPPER, LOWER, LIKE and GLOB, and in collations named after what they do ("numeric_nocase_reverse"). All texts that go
/// in or out are then in normalisation form C.
class BVKSQLiteDatabase : public NSObject {
public:
    static constexpr const char* errorDomain = "BVKSQLiteErrorDomain";
    static int sqliteVersionNumber();
    static std::string sqliteVersionString();

    /// Makes the file when it is missing; a new one keeps its texts in UTF-8 or else in UTF-16.
    static Result<std::shared_ptr<BVKSQLiteDatabase>> databaseWithPath(const std::string& path, bool withCFAdditions = false,
                                                                       bool utf8 = true);
    static Result<std::shared_ptr<BVKSQLiteDatabase>> databaseInMemory(bool withCFAdditions = false, bool utf8 = true) {
        return databaseWithPath(":memory:", withCFAdditions, utf8);
    }
    /// The same for a file that its owner can do without: in a damaged one nothing could be kept ever again, so it is set aside, and a new
    /// one made. One that only can't be read now stays.
    using Salvage = std::function<void(const std::shared_ptr<BVKSQLiteDatabase>& damaged)>;  // what can still be read of it
    static Result<std::shared_ptr<BVKSQLiteDatabase>> soundDatabaseWithPath(const std::string& path, const Salvage& salvage = {});
    ~BVKSQLiteDatabase() override;

    /// Runs every statement of the text. Never put values into it: prepare a statement and bind them.
    int executeSQL(std::optional<std::string_view> sql);
    bool beginDeferredTransaction() { return executeSQL("BEGIN DEFERRED TRANSACTION;") == SQLiteOk; }
    bool commit() { return executeSQL("COMMIT TRANSACTION;") == SQLiteOk; }
    bool rollback() { return executeSQL("ROLLBACK TRANSACTION;") == SQLiteOk; }

    /// Reads the whole file. The error is `SQLiteCorrupt` when it is damaged, and any other when it only can't be read now.
    Result<> check();

    int lastErrorCode() const;
    std::string lastErrorString() const;
    int lastChangeCount() const;
    int totalChangeCount() const;
    uint64_t lastInsertRowID() const;

    void interrupt();  // the running statement; from any thread
    void synchronousMode(bool safe);
    /// How long one step waits for another connection's lock before it answers busy.
    int setBusyTimeoutMS(int milliseconds);
    int busyTimeoutMS() const { return timeoutMS_; }

    bool hasCFAdditions() const { return additions_ != nullptr; }
    /// The `CompareOptions` of platform/text/unicode.h that LIKE and GLOB follow, from the next row on.
    unsigned likeComparisonOptions() const;
    void setLikeComparisonOptions(unsigned options);
    unsigned globComparisonOptions() const;
    void setGlobComparisonOptions(unsigned options);

    sqlite3* sqlite3DB() const { return db_; }
    std::string description() const override;

private:
    struct CFAdditions;
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    explicit BVKSQLiteDatabase(std::string path) : path_(std::move(path)) {}
    static Result<std::shared_ptr<BVKSQLiteDatabase>> readableDatabaseWithPath(const std::string& path);
    int installCFAdditions();

    const std::string path_;
    sqlite3* db_ = nullptr;
    int timeoutMS_ = 0;
    std::shared_ptr<CFAdditions> additions_;
};

/// A prepared statement: bind its parameters (counted from 1), step through its rows, read their columns (counted from 0).
/// After `reset` it can run again with the same values. Finalise it when done; one that is forgotten is finalised when it
/// goes away.
class BVKSQLiteStatement : public NSObject {
public:
    static Result<std::shared_ptr<BVKSQLiteStatement>> statementWithSQL(std::string_view sql,
                                                                        const std::shared_ptr<BVKSQLiteDatabase>& database);
    ~BVKSQLiteStatement() override { finalizeStatement(); }
    int finalizeStatement();

    int parameterCount() const;                                 // -1 when finalised
    int positionOfParameterNamed(std::string_view name) const;  // 0 when there is none; -1 when finalised
    std::optional<std::string> nameOfParameterAtPosition(int position) const;

    int bindSQLNullAtPosition(int position);
    int bindBlobAtPosition(int position, const Data& data);  // empty data is a misuse: bind null
    int bindDoubleAtPosition(int position, double value);
    int bindInt32AtPosition(int position, int32_t value);
    int bindLongLongAtPosition(int position, int64_t value);
    int bindNumberAsDoubleAtPosition(int position, std::optional<Number> number);
    int bindNumberAsInt32AtPosition(int position, std::optional<Number> number);
    int bindNumberAsLongLongAtPosition(int position, std::optional<Number> number);
    int bindStringAtPosition(int position, std::optional<std::string_view> string);

    /// `SQLiteRow` for each row, then `SQLiteDone`; `SQLiteError` when it fails, whatever the reason: ask the database. Waits
    /// as long as another connection keeps the file locked.
    int stepRow();
    int stepRowWithTimeout();  // answers `SQLiteBusy` then
    int reset();

    int resultColumnCount() const;
    int rowDataCount() const;
    int resultColumnTypeAtPosition(int position) const;
    std::optional<std::string> resultColumnNameAtPosition(int position) const;
    std::optional<Data> resultBlobDataAtPosition(int position) const;  // none for an empty one too
    double resultDoubleAtPosition(int position) const;
    int32_t resultInt32AtPosition(int position) const;
    int64_t resultLongLongAtPosition(int position) const;
    std::optional<Number> resultNumberAtPosition(int position) const;
    std::optional<std::string> resultStringAtPosition(int position) const;
    /// A column as what it is; a null value for NULL, nothing at all for an empty blob.
    std::optional<Value> resultFoundationObjectAtPosition(int position) const;
    std::optional<Array> resultRowArray() const;  // none when a column gives nothing
    std::optional<Dictionary> resultRowDictionary() const;

    static bool isCompleteStatement(std::string_view sql);
    static std::string quoteAndEscapeString(std::string_view text);  // "it's" gives "'it''s'"

    sqlite3_stmt* sqlite3Statement() const { return statement_; }

private:
    template <class T, class... A>
    friend std::shared_ptr<T> make(A&&...);
    BVKSQLiteStatement(sqlite3_stmt* statement, bool hasCFAdditions) : statement_(statement), hasCFAdditions_(hasCFAdditions) {}
    std::string normalized(std::string_view text) const;

    sqlite3_stmt* statement_;
    const bool hasCFAdditions_;
};

}  // namespace dulm
