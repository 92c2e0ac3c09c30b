#pragma once
#include "foundation/data/sqlite.h"

namespace dulm {

/// A file of plain tables, for whoever keeps records and wants to write no SQL. Changes count at once for whoever reads, and reach the
/// disk all together at `save`. For one thread at a time.
///
///     auto file = SQLiteTables::open(path, {{"Hit", {{"timestamp", SQLiteTables::Time, true}, {"url", SQLiteTables::Text}}}});
///     auto oldest = (*file)->fetch("Hit", {.orderBy = "timestamp", .limit = 20});
///
/// Names and conditions become SQL as they are, so they are the program's own; values go into `arguments`.
class SQLiteTables : public NSObject {
public:
    enum Type { Text, Integer, Real, Time, Bytes, Archived };  // a Time is a Date; Archived is any Value that can be archived
    struct Column {
        std::string name;
        Type type;
        bool indexed = false;
        bool optional = true;
    };
    struct Table {
        std::string name;
        std::vector<Column> columns;
    };
    using RowId = int64_t;  // never given to another row of the table
    struct Row {
        RowId id;
        Dictionary values;  // of every column; null where there is none, or none that can be read
    };
    struct Selection {
        std::string where;  // "timestamp <= ?"; empty: every row
        Array arguments;
        std::string orderBy;  // a column, ascending; equal rows come in the order of their insertion
        uint64_t limit = 0;   // 0: none
    };

    using Damaged = std::function<void(const NSError&)>;

    /// Makes what is missing: the file, a table, an optional column (the rows stay; a table may also have keys of its own). A file that
    /// can't be used is deleted and made anew; `damaged` is told why. One that is locked, can't be read now or lies on a full disk stays.
    /// What shows only later that the file is damaged or gone fails, and the next call opens it in the same way.
    static Result<std::shared_ptr<SQLiteTables>> open(const std::string& path, const std::vector<Table>& tables,
                                                      const Damaged& damaged = {});

    Result<RowId> insert(const std::string& table, const Dictionary& values);
    Result<> update(const std::string& table, RowId row, const Dictionary& values);  // the other columns stay
    /// One that is gone already is fine. What a full disk keeps isn't seen any more, and goes with the next change that can be made.
    Result<> remove(const std::string& table, const std::vector<RowId>& rows);
    Result<> removeSelected(const std::string& table, const Selection& selection);
    Result<std::vector<Row>> fetch(const std::string& table, const Selection& selection);
    Result<int64_t> count(const std::string& table);

    bool hasChanges() const;
    Result<> save();  // all or nothing

    SQLiteTables(std::string path, std::vector<Table> tables, Damaged damaged)  // for `open` only
        : path_(std::move(path)), tables_(std::move(tables)), damaged_(std::move(damaged)) {}

private:
    Result<> openFile();
    Result<> openAsItIs();
    Result<> complete(const Table& table);
    const std::vector<Column>& columnsOf(const std::string& table) const;
    std::string clausesOfSelection(const std::string& table, const Selection& selection) const;
    std::string idsOfRemoved(const std::string& table) const;
    Result<Array> storedForms(const std::string& table, const Dictionary& values) const;
    Result<std::vector<Array>> run(const std::string& sql, const Array& arguments = {});
    Result<> change(const std::string& sql, const Array& arguments);
    NSError failure(int code);

    const std::string path_;
    const std::vector<Table> tables_;
    const Damaged damaged_;
    std::map<std::string, std::set<RowId>> removed_;  // by table, since the last save
    std::shared_ptr<BVKSQLiteDatabase> database_;     // null when it is to be opened again
};

}  // namespace dulm
