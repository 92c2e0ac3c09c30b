/*
 * Keeps rows of named, typed columns in an SQLite file and gathers changes in one transaction
 * until `save` commits it. The SQL built here goes through `run`, which opens the file first when
 * no connection is held; writes go through `change`, which begins the transaction. `failure` drops
 * the connection after some errors, so the next call opens the file again; a file that can't be
 * used for a reason within itself is deleted and made anew. Ids of deleted rows stay in `removed_`
 * until the commit, and reads leave them out.
 */
#include "foundation/data/sqlite_tables.h"

#include <sqlite3.h>

#include "platform/base/text.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/keyed_archive.h"

namespace dulm {

static NSError tablesError(int code, const std::string& description) {
    return NSError(BVKSQLiteDatabase::errorDomain, code, {{NSError::localizedDescriptionKey, description}});
}

static std::string declarationOfColumn(const SQLiteTables::Column& column) {
    // Indexed by the column's type, so the order has to follow `SQLiteTables::Type`. A column
    // "title" of type 0 that isn't optional gives "title TEXT NOT NULL".
    constexpr const char* types[] = {"TEXT", "INTEGER", "REAL", "REAL", "BLOB", "BLOB"};
    return format("%@ %@%@", column.name, types[column.type], column.optional ? "" : " NOT NULL");
}

// Answers the code of the bind, 0 when it worked. Dates go in as a real number; what has no form
// of its own here, empty data included, becomes NULL.
static int bindTableValue(BVKSQLiteStatement& statement, int position, const Value& value) {
    if (auto* text = value.getIf<std::string>()) return statement.bindStringAtPosition(position, *text);
    if (auto* date = value.getIf<Date>()) return statement.bindDoubleAtPosition(position, date->sinceReferenceDate());
    if (auto* data = value.getIf<Data>(); data && !data->empty()) return statement.bindBlobAtPosition(position, *data);
    if (auto* number = value.getIf<Number>())
        return number->isInteger() ? statement.bindLongLongAtPosition(position, number->int64())
                                   : statement.bindDoubleAtPosition(position, number->real());
    return statement.bindSQLNullAtPosition(position);
}

// The way back from `storedForms` and `bindTableValue`. An archive that can't be read gives an
// empty value and no error, so the rest of a `fetch` still arrives.
static Value valueOfStoredForm(const Value& stored, SQLiteTables::Type type) {
    if (type == SQLiteTables::Time) return stored.getIf<Number>() ? Value(Date(stored.real())) : Value();
    if (type != SQLiteTables::Archived) return stored;
    auto* archive = stored.getIf<Data>();
    return archive ? NSKeyedUnarchiver::unarchivedObject(*archive).valueOr({}) : Value();
}

/// Nothing is wrong with the file: it may well open later.
static bool isTroubleAroundTheFile(int64_t code) {
    // A code that isn't listed makes `openFile` delete the file, so leaving one out costs the
    // stored rows.
    constexpr int64_t codes[] = {SQLITE_BUSY, SQLITE_FULL, SQLITE_CANTOPEN, SQLITE_IOERR, SQLITE_NOMEM, SQLITE_READONLY, SQLITE_PERM};
    return std::count(std::begin(codes), std::end(codes), code) > 0;
}

Result<std::shared_ptr<SQLiteTables>> SQLiteTables::open(const std::string& path, const std::vector<Table>& tables,
                                                         const Damaged& damaged) {
    auto file = make<SQLiteTables>(path, tables, damaged);
    if (auto opened = file->openFile(); !opened) return opened.error();
    return file;
}

Result<> SQLiteTables::openFile() {
    auto opened = openAsItIs();
    // Errors from completing the tables count as well, not just a failed check.
    if (!opened && !isTroubleAroundTheFile(opened.error().code())) {
        // The connection is let go before its file is removed. The noted ids go too: they would
        // hide rows of the new file that get the same ones.
        database_ = nullptr;
        removed_.clear();
        (void)NSFileManager::defaultManager().remove(path_);
        if (damaged_) damaged_(opened.error());
        opened = openAsItIs();
    }
    if (!opened) database_ = nullptr;
    return opened;
}

Result<> SQLiteTables::openAsItIs() {
    const auto database = BVKSQLiteDatabase::databaseWithPath(path_);
    if (!database) return database.error();
    if (Process::current().engine.simulated()) (*database)->synchronousMode(false);  // such a world knows no power cut
    if (auto checked = (*database)->check(); !checked) return checked;
    // Set before the tables are completed: `run` would otherwise find no connection and open the
    // file again, without end.
    database_ = *database;
    for (const auto& table : tables_)
        if (auto completed = complete(table); !completed) return completed;
    return save();
}

Result<> SQLiteTables::complete(const Table& table) {
    const auto present = run("SELECT name FROM pragma_table_info(?)", {table.name});
    if (!present) return present.error();
    auto isPresent = [&](const std::string& column) { return std::count(present->begin(), present->end(), Array{column}) > 0; };
    std::vector<std::string> statements;
    if (present->empty()) statements.push_back(format("CREATE TABLE %@ (id INTEGER PRIMARY KEY AUTOINCREMENT)", table.name));
    for (const auto& column : table.columns) {
        if (isPresent(column.name)) continue;
        statements.push_back(format("ALTER TABLE %@ ADD COLUMN %@", table.name, declarationOfColumn(column)));
        if (column.indexed) statements.push_back(format("CREATE INDEX %1$@_%2$@ ON %1$@ (%2$@)", table.name, column.name));
    }
    for (const auto& statement : statements)
        if (auto done = change(statement, {}); !done) return done;
    return {};
}

const std::vector<SQLiteTables::Column>& SQLiteTables::columnsOf(const std::string& name) const {
    for (const auto& table : tables_)
        if (table.name == name) return table.columns;
    fail("a table that the file was not opened with: " + name);
}

// Gives "3, 8", or an empty text when nothing was removed. SQLite takes the empty list: `NOT IN
// ()` holds for every row and `IN ()` for none.
std::string SQLiteTables::idsOfRemoved(const std::string& table) const {
    const auto removed = removed_.find(table);
    std::vector<std::string> ids;
    if (removed != removed_.end())
        for (const RowId row : removed->second) ids.push_back(std::to_string(row));
    return join(ids, ", ");
}

// With row 3 removed, the condition "a = ? OR b = ?", the order "name" and the limit 0, this gives
// "WHERE rowid NOT IN (3) AND (a = ? OR b = ?) ORDER BY name, rowid LIMIT -1". The brackets keep
// the OR from letting removed rows in, the rowid settles ties, and -1 is no limit.
std::string SQLiteTables::clausesOfSelection(const std::string& table, const Selection& selection) const {
    return format("WHERE rowid NOT IN (%@)%@ ORDER BY %@rowid LIMIT %lld", idsOfRemoved(table),
                  selection.where.empty() ? "" : " AND (" + selection.where + ")",
                  selection.orderBy.empty() ? "" : selection.orderBy + ", ", selection.limit ? int64_t(selection.limit) : -1);
}

// The forms come in the dictionary's own order. `insert` and `update` walk the same dictionary for
// the names, which keeps each `?` with its value.
Result<Array> SQLiteTables::storedForms(const std::string& table, const Dictionary& values) const {
    const auto& columns = columnsOf(table);
    Array forms;
    for (const auto& entry : values) {
        const auto column = std::find_if(columns.begin(), columns.end(), [&](auto& one) { return one.name == entry.first; });
        if (column == columns.end()) return tablesError(SQLiteMisuse, "no column " + entry.first);
        forms.push_back(entry.second);
        if (column->type != Archived || entry.second.isNull()) continue;
        const auto archive = NSKeyedArchiver::archivedData(entry.second);
        if (!archive) return archive.error();
        forms.back() = *archive;
    }
    return forms;
}

Result<SQLiteTables::RowId> SQLiteTables::insert(const std::string& table, const Dictionary& values) {
    const auto forms = storedForms(table, values);
    if (!forms) return forms.error();
    // A NULL rowid lets SQLite choose the id, and keeps the statement valid when there are no
    // values.
    std::string names = "rowid", places = "NULL";
    for (const auto& [name, value] : values) {
        names += ", " + name;
        places += ", ?";
    }
    if (auto done = change(format("INSERT INTO %@ (%@) VALUES (%@)", table, names, places), *forms); !done) return done.error();
    const auto row = RowId(database_->lastInsertRowID());
    // Left in, the id would hide the new row and have `save` delete it.
    removed_[table].erase(row);  // a table that has keys of its own may give an id twice
    return row;
}

Result<> SQLiteTables::update(const std::string& table, RowId row, const Dictionary& values) {
    auto forms = storedForms(table, values);
    if (!forms) return forms.error();
    forms->push_back(row);
    std::vector<std::string> assignments;
    for (const auto& [name, value] : values) assignments.push_back(name + " = ?");
    return change(format("UPDATE %@ SET %@ WHERE rowid = ?", table, join(assignments, ", ")), *forms);
}

// The ids are noted first, so the rows are hidden from reads even when the DELETE fails. It names
// all ids noted for the table, not just the new ones.
Result<> SQLiteTables::remove(const std::string& table, const std::vector<RowId>& rows) {
    removed_[table].insert(rows.begin(), rows.end());
    return change(format("DELETE FROM %@ WHERE rowid IN (%@)", table, idsOfRemoved(table)), {});
}

// Goes by way of the ids, so that order and limit count and the rows get into `removed_`.
Result<> SQLiteTables::removeSelected(const std::string& table, const Selection& selection) {
    const auto selected = run(format("SELECT rowid FROM %@ %@", table, clausesOfSelection(table, selection)), selection.arguments);
    if (!selected) return selected.error();
    std::vector<RowId> rows;
    for (const auto& row : *selected) rows.push_back(row[0].int64());
    return remove(table, rows);
}

Result<std::vector<SQLiteTables::Row>> SQLiteTables::fetch(const std::string& table, const Selection& selection) {
    const auto& columns = columnsOf(table);
    std::string names = "rowid";
    for (const auto& column : columns) names += ", " + column.name;
    const auto selected = run(format("SELECT %@ FROM %@ %@", names, table, clausesOfSelection(table, selection)), selection.arguments);
    if (!selected) return selected.error();
    std::vector<Row> rows;
    for (const auto& stored : *selected) {
        rows.push_back({stored[0].int64(), {}});
        for (size_t i = 0; i < columns.size(); ++i) rows.back().values[columns[i].name] = valueOfStoredForm(stored[i + 1], columns[i].type);
    }
    return rows;
}

Result<int64_t> SQLiteTables::count(const std::string& table) {
    const auto counted = run(format("SELECT count(*) FROM %@ WHERE rowid NOT IN (%@)", table, idsOfRemoved(table)));
    if (!counted) return counted.error();
    return counted->at(0).at(0).int64();
}

// SQLite leaves autocommit mode between BEGIN and COMMIT. Asking it also covers a transaction that
// it rolled back by itself after an error.
bool SQLiteTables::hasChanges() const { return database_ && !sqlite3_get_autocommit(database_->sqlite3DB()); }

Result<> SQLiteTables::save() {
    if (!hasChanges()) return {};
    for (const auto& [table, rows] : removed_)
        if (auto removed = remove(table, {}); !removed) return removed;  // again: the disk may have been too full for it
    const auto saved = run("COMMIT");
    // After a failed commit the ids stay, so the rows remain hidden and a later `save` can delete
    // them again.
    if (saved) removed_.clear();
    return saved.error();
}

Result<> SQLiteTables::change(const std::string& sql, const Array& arguments) {
    if (!hasChanges())
        if (auto begun = run("BEGIN"); !begun) return begun.error();
    return run(sql, arguments).error();
}

Result<std::vector<Array>> SQLiteTables::run(const std::string& sql, const Array& arguments) {
    if (!database_)
        if (auto opened = openFile(); !opened) return opened.error();
    const auto prepared = BVKSQLiteStatement::statementWithSQL(sql, database_);
    if (!prepared) return failure(prepared.error().code());
    BVKSQLiteStatement& statement = **prepared;
    for (size_t i = 0; i < arguments.size(); ++i)
        if (const int code = bindTableValue(statement, int(i + 1), arguments[i])) return failure(code);
    std::vector<Array> rows;
    int code = statement.stepRowWithTimeout();
    for (; code == SQLiteRow; code = statement.stepRowWithTimeout()) {
        Array& row = rows.emplace_back();
        for (int i = 0; i < statement.rowDataCount(); ++i) row.push_back(statement.resultFoundationObjectAtPosition(i));
    }
    if (code == SQLiteDone) return rows;
    statement.reset();  // only then does the database say why
    return failure(database_->lastErrorCode() ? database_->lastErrorCode() : code);
}

NSError SQLiteTables::failure(int code) {
    // The text is read before the connection may go. Without one the next `run` opens the file
    // again, and `openFile` replaces it if it is damaged.
    auto error = tablesError(code, database_->lastErrorString());
    constexpr int codes[] = {SQLITE_CORRUPT, SQLITE_NOTADB, SQLITE_READONLY};  // the last also when the file was deleted
    if (std::count(std::begin(codes), std::end(codes), code) > 0) database_ = nullptr;
    return error;
}

}  // namespace dulm
