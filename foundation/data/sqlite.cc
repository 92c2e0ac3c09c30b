/*
 * Wraps SQLite connections and prepared statements, and can replace the library's LIKE, GLOB,
 * UPPER, LOWER and NOCASE with Unicode-aware ones. A database is opened through one of the static
 * functions, which differ in how far they go when the file can't be read or is damaged. A
 * statement is then prepared from it, bound, stepped, read column by column and reset or
 * finalised. With the additions installed, SQL, bound text and results are all brought to normal
 * form C, so that equal text is also equal in bytes.
 */
#include "foundation/data/sqlite.h"

#include <sqlite3.h>

#include "foundation/data/sqlite_pattern.h"
#include "net/url/percent_escape.h"
#include "platform/base/text.h"
#include "platform/dispatch/lock.h"
#include "platform/dispatch/process.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/last_refusal.h"
#include "platform/text/unicode.h"

namespace dulm {

constexpr Duration busyPause = 10ms;  // between two tries of a step that another connection keeps waiting

static std::string textOf(const char* text) { return text ? text : ""; }

// Database

int BVKSQLiteDatabase::sqliteVersionNumber() { return sqlite3_libversion_number(); }
std::string BVKSQLiteDatabase::sqliteVersionString() { return sqlite3_libversion(); }

static NSError sqliteError(int code, sqlite3* db) {
    // The connection's message belongs to its latest error, so it is used only while that error
    // has the same code. Otherwise the general text for the code has to do.
    const char* reason = db && sqlite3_errcode(db) == code ? sqlite3_errmsg(db) : sqlite3_errstr(code);
    return NSError(BVKSQLiteDatabase::errorDomain, code, {{NSError::localizedDescriptionKey, reason}});
}

/// The files of databases aren't written by the file manager, which remembers its own.
static int rememberingRefusal(int code) {
    // Extended codes keep the primary one in the low byte: 266, a failed read, is 10 + 256 and
    // gives 10, SQLITE_IOERR.
    const int kind = code & 0xff;
    if (kind == SQLITE_FULL || kind == SQLITE_READONLY || kind == SQLITE_IOERR) rememberRefusal(kind == SQLITE_FULL);
    return code;
}

// An answer other than 0 makes SQLite turn the commit into a rollback.
static int refuseCommitOfKilledProcess(void*) { return Process::currentIsKilled(); }

Result<std::shared_ptr<BVKSQLiteDatabase>> BVKSQLiteDatabase::databaseWithPath(const std::string& path, bool withCFAdditions, bool utf8) {
    // The object exists before the file is opened, because SQLite usually hands out a handle even
    // when opening fails, and the destructor then closes it.
    auto database = make<BVKSQLiteDatabase>(path);
    // The way of opening sets the encoding of a new database, UTF-8 or UTF-16. An existing one
    // keeps its own.
    int code = utf8 ? sqlite3_open(path.c_str(), &database->db_) : sqlite3_open16(utf16FromUtf8(path).c_str(), &database->db_);
    if (code == SQLITE_OK && withCFAdditions) code = database->installCFAdditions();
    if (code != SQLITE_OK) return sqliteError(code, database->db_);
    sqlite3_commit_hook(database->db_, refuseCommitOfKilledProcess, nullptr);
    return database;
}

/// In WAL mode it needs a file beside it, for which a full disk has no room and a read-only one no place. But not where nobody else may
/// come, nor where nothing changes.
Result<std::shared_ptr<BVKSQLiteDatabase>> BVKSQLiteDatabase::readableDatabaseWithPath(const std::string& path) {
    auto opened = databaseWithPath(path);
    // Opening alone doesn't read the file, so a small query has to show whether it can be read.
    // The lambda refers to the variable and so judges whichever connection it holds at the time. A
    // failed opening doesn't count as refused and is returned as it is.
    const auto isRefused = [&opened] {
        const int code = opened ? (*opened)->executeSQL("SELECT 1 FROM sqlite_master") : SQLITE_OK;
        return code == SQLITE_IOERR || code == SQLITE_CANTOPEN || code == SQLITE_FULL;
    };
    if (!isRefused()) return opened;
    opened = NSError(errorDomain, SQLITE_CANTOPEN);  // closes the file
    opened = databaseWithPath(path);
    // Set before the first read, this lets SQLite work on a WAL database without the shared "-shm"
    // file.
    if (opened) (*opened)->executeSQL("PRAGMA locking_mode = EXCLUSIVE");
    // A connection to an immutable file pays no heed to a "-wal", so the changes in it would be
    // missing. While there is one, the last resort below is not taken.
    if (!isRefused() || NSFileManager::defaultManager().exists(path + "-wal")) return opened;
    auto unchanging = make<BVKSQLiteDatabase>(path);
    // Inside a URI a "?" in the path would begin the parameters, hence the escaping.
    const std::string address = "file:" + net::PercentEscapeForPath(path) + "?immutable=1";
    const int code = sqlite3_open_v2(address.c_str(), &unchanging->db_, SQLITE_OPEN_READONLY | SQLITE_OPEN_URI, nullptr);
    // If this fails too, the caller gets the earlier connection.
    return code == SQLITE_OK ? Result(unchanging) : opened;
}

Result<std::shared_ptr<BVKSQLiteDatabase>> BVKSQLiteDatabase::soundDatabaseWithPath(const std::string& path, const Salvage& salvage) {
    auto opened = readableDatabaseWithPath(path);
    // When opening failed there is nothing to check. The empty result counts as a success, and the
    // next line returns the error from opening.
    const Result<> checked = opened ? (*opened)->check() : Result<>();
    // Only damage leads on to moving the file. After any other failure of the check, such as a
    // lock, the database is returned as it was opened.
    if (checked || checked.error().code() != SQLITE_CORRUPT) return opened;
    // The last chance to read from the damaged database, while it is still open and in its place.
    if (salvage) salvage(*opened);
    opened = checked.error();  // closes the file
    auto& files = NSFileManager::defaultManager();
    // Its last changes may be whole only in the "-wal". What can't be moved serves as far as it can be read.
    if (files.setAside(path, checked.error(), {"-wal"})) (void)files.remove(path + "-shm");
    // Creates an empty database if the old file was moved away, and otherwise opens the old one
    // again.
    return databaseWithPath(path);
}

// The newer way to close: a statement that is still there keeps the connection until it is finalised.
BVKSQLiteDatabase::~BVKSQLiteDatabase() { sqlite3_close_v2(db_); }

int BVKSQLiteDatabase::executeSQL(std::optional<std::string_view> sql) {
    if (!sql) return SQLITE_MISUSE;
    // Names and literals in the SQL get the same form as bound text, or the two might not match.
    const std::string text = hasCFAdditions() ? normalizedToFormC(*sql) : std::string(*sql);
    return rememberingRefusal(sqlite3_exec(db_, text.c_str(), nullptr, nullptr, nullptr));
}

Result<> BVKSQLiteDatabase::check() {
    std::string verdict;
    const auto keep = [](void* into, int, char** columns, char**) {
        *static_cast<std::string*>(into) = textOf(columns[0]);
        return 0;
    };
    const int code = sqlite3_exec(db_, "PRAGMA integrity_check(1)", keep, &verdict, nullptr);
    if (code == SQLITE_OK && verdict == "ok") return {};
    const bool isDamaged = code == SQLITE_OK || code == SQLITE_CORRUPT || code == SQLITE_NOTADB;
    const std::string reason = code == SQLITE_OK ? verdict : lastErrorString();
    if (isDamaged) sqlite3_db_config(db_, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);  // the sound "-wal" stays apart from it
    return NSError(errorDomain, isDamaged ? SQLITE_CORRUPT : code, {{NSError::localizedDescriptionKey, reason}});
}

int BVKSQLiteDatabase::lastErrorCode() const { return sqlite3_errcode(db_); }
std::string BVKSQLiteDatabase::lastErrorString() const { return textOf(sqlite3_errmsg(db_)); }
int BVKSQLiteDatabase::lastChangeCount() const { return sqlite3_changes(db_); }
int BVKSQLiteDatabase::totalChangeCount() const { return sqlite3_total_changes(db_); }
uint64_t BVKSQLiteDatabase::lastInsertRowID() const { return uint64_t(sqlite3_last_insert_rowid(db_)); }
void BVKSQLiteDatabase::interrupt() { sqlite3_interrupt(db_); }

// The safe mode syncs at the critical moments, and asks for a full flush where the system has one,
// as macOS does. The other leaves writing to the system, so a power failure can damage the file.
void BVKSQLiteDatabase::synchronousMode(bool safe) {
    executeSQL(safe ? "PRAGMA synchronous = NORMAL;" : "PRAGMA fullfsync = 0;");
    executeSQL(safe ? "PRAGMA fullfsync = 1;" : "PRAGMA synchronous = OFF;");
}

int BVKSQLiteDatabase::setBusyTimeoutMS(int milliseconds) {
    const int code = sqlite3_busy_timeout(db_, milliseconds);
    // Remembers only a timeout that the library accepted.
    if (code == SQLITE_OK) timeoutMS_ = milliseconds;
    return code;
}

std::string BVKSQLiteDatabase::description() const { return format("<%@: %p - %@>", isa(), this, path_); }

// The CF additions. All work on UTF-8; where a database keeps UTF-16, the library converts.

struct BVKSQLiteDatabase::CFAdditions {  // shared with the functions: a forgotten statement may outlive the database
    // Atomic, since the options can be set while a statement is running on another thread.
    std::atomic<unsigned> likeOptions = kCFCompareCaseInsensitive | kCFCompareNonliteral;
    std::atomic<unsigned> globOptions = kCFCompareNonliteral;
    // Taken once, when the additions are installed; UPPER and LOWER don't follow a later change of
    // the user's region.
    const NSLocale locale = NSLocale::currentLocale();
};
// Other bits are dropped by the setters without an error.
constexpr unsigned settableOptions = kCFCompareCaseInsensitive | kCFCompareNonliteral | kCFCompareLocalized | kCFCompareNumerically |
                                     kCFCompareDiacriticInsensitive | kCFCompareWidthInsensitive;

// Without the additions both getters answer 0 and the setters do nothing.
unsigned BVKSQLiteDatabase::likeComparisonOptions() const { return additions_ ? additions_->likeOptions.load() : 0; }
unsigned BVKSQLiteDatabase::globComparisonOptions() const { return additions_ ? additions_->globOptions.load() : 0; }
void BVKSQLiteDatabase::setLikeComparisonOptions(unsigned options) {
    if (additions_) additions_->likeOptions = options & settableOptions;
}
void BVKSQLiteDatabase::setGlobComparisonOptions(unsigned options) {
    if (additions_) additions_->globOptions = options & settableOptions;
}

static std::optional<std::string_view> textOf(sqlite3_value* value) {
    // The text has to be asked for before its size, because this call may convert the value and
    // the size is that of the converted text. SQL NULL gives nothing.
    auto* text = reinterpret_cast<const char*>(sqlite3_value_text(value));
    if (!text) return std::nullopt;
    return std::string_view(text, size_t(sqlite3_value_bytes(value)));
}

static void fails(sqlite3_context* context, const std::string& reason) {
    sqlite3_result_error(context, reason.c_str(), int(reason.size()));
}

static void answerMapped(sqlite3_context* context, sqlite3_value** arguments, const NSLocale& locale,
                         std::string (*map)(std::string_view, const NSLocale&)) {
    const auto text = textOf(arguments[0]);
    // SQL NULL is an error here, whereas the library's own UPPER and LOWER answer NULL.
    if (!text) return fails(context, "LOWER/UPPER CF implementation got bad args");
    // Normalised after the mapping, whose result need not be in form C.
    const std::string result = normalizedToFormC(map(*text, locale));
    // The string ends with this function, so the library is told to make its own copy.
    sqlite3_result_text64(context, result.data(), result.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

static void answerMatch(sqlite3_context* context, const char* whenMissing, sqlite3_value** arguments, const SQLPatternRules& rules) {
    // SQLite calls "X LIKE Y" as like(Y, X): the pattern comes first.
    const auto pattern = textOf(arguments[0]), value = textOf(arguments[1]);
    if (!pattern || !value) return fails(context, whenMissing);
    const auto matches = matchesSQLPattern(*value, *pattern, rules);
    if (!matches) return fails(context, matches.error().localizedDescription());
    sqlite3_result_int(context, *matches);
}

struct Collation {
    unsigned options = 0;
    bool reverse = false;
};

static int install(sqlite3* db, const char* name, Collation collation) {
    auto order = [](void* argument, int sizeA, const void* a, int sizeB, const void* b) {
        const auto& rules = *static_cast<const Collation*>(argument);
        // The texts come with their lengths and without a closing null.
        const int result =
            compare({static_cast<const char*>(a), size_t(sizeA)}, {static_cast<const char*>(b), size_t(sizeB)}, rules.options);
        return rules.reverse ? -result : result;
    };
    // SQLite doesn't call the destructor when creating a collation fails. The object stays ours
    // until success is known, and only then is it released to the library.
    auto kept = std::make_unique<Collation>(collation);
    const int code = sqlite3_create_collation_v2(db, name, SQLITE_UTF8, kept.get(), order,
                                                 [](void* argument) { delete static_cast<Collation*>(argument); });
    if (code == SQLITE_OK) kept.release();
    return code;
}

/// Called when a statement names a collation that the connection doesn't know yet.
static void installByName(void*, sqlite3* db, int, const char* name) {
    static constexpr std::pair<std::string_view, unsigned> words[] = {
        {"nocase", kCFCompareCaseInsensitive},
        {"nonliteral", kCFCompareNonliteral},
        {"localized", kCFCompareLocalized},
        {"numeric", kCFCompareNumerically},
        {"nodiacritic", kCFCompareDiacriticInsensitive},
        {"widthinsensitive", kCFCompareWidthInsensitive},
        {"reverse", 0},
    };
    Collation collation;
    bool recognised = false;
    // The name is a list of words in any order: "numeric_nocase_reverse" compares numbers by
    // value, ignores case and turns the order round. Unknown words are skipped.
    for (auto& piece : split(lowercaseAscii(name), "_")) {
        for (auto& [word, option] : words) {
            if (piece != word) continue;
            recognised = true;
            collation.options |= option;
            // "reverse" is the one word without an option bit, so 0 marks it.
            if (!option) collation.reverse = true;
        }
    }
    // If no word was known nothing is installed, and SQLite reports that there is no such
    // collation.
    if (recognised) install(db, name, collation);
}

int BVKSQLiteDatabase::installCFAdditions() {
    using Additions = std::shared_ptr<CFAdditions>;
    using Function = void (*)(sqlite3_context*, int, sqlite3_value**);
    // The user data is a shared pointer on the heap, hence the two dereferences.
    static constexpr auto of = [](sqlite3_context* context) -> CFAdditions& {
        return **static_cast<Additions*>(sqlite3_user_data(context));
    };

    const Function upper = [](auto* context, int, auto** arguments) { answerMapped(context, arguments, of(context).locale, uppercase); };
    const Function lower = [](auto* context, int, auto** arguments) { answerMapped(context, arguments, of(context).locale, lowercase); };
    const Function like = [](auto* context, int count, auto** arguments) {
        // Options are read at every call, so a change also reaches statements that are already
        // prepared.
        SQLPatternRules rules{.anyRun = '%', .oneCharacter = '_', .comparisonOptions = of(context).likeOptions};
        // The third argument is there only when the SQL has an ESCAPE clause.
        if (count == 3) {
            const auto escape = textOf(arguments[2]);
            if (!escape) return fails(context, "LIKE CF implementation missing escape character");
            // Counted in UTF-16 units, so a character beyond the basic plane, such as an emoji,
            // counts as two and is refused.
            if (utf16Length(*escape) != 1) return fails(context, "CF implementation ESCAPE expression must be single character");
            rules.escape = *escape;
        }
        answerMatch(context, "LIKE CF implementation missing pattern or value", arguments, rules);
    };
    const Function glob = [](auto* context, int, auto** arguments) {
        answerMatch(context, "GLOB CF implementation missing pattern or value", arguments,
                    {.anyRun = '*', .oneCharacter = '?', .characterSets = true, .comparisonOptions = of(context).globOptions});
    };
    struct Entry {
        const char* name;
        int arguments;
        Function function;
    };

    additions_ = std::make_shared<CFAdditions>();
    for (auto& [name, arguments, function] :
         {Entry{"upper", 1, upper}, {"lower", 1, lower}, {"like", 2, like}, {"like", 3, like}, {"glob", 2, glob}}) {
        // Each function holds its own reference to the additions. Unlike with collations, SQLite
        // calls the destructor even when this fails, so nothing has to be freed here.
        const int code = sqlite3_create_function_v2(db_, name, arguments, SQLITE_UTF8, new Additions(additions_), function, nullptr,
                                                    nullptr, [](void* kept) { delete static_cast<Additions*>(kept); });
        if (code != SQLITE_OK) return code;
    }
    // SQLite brings a "nocase" of its own, which knows only ASCII. It would never be asked for by
    // name, so it must be replaced outright.
    if (const int code = install(db_, "nocase", {kCFCompareCaseInsensitive}); code != SQLITE_OK) return code;
    return sqlite3_collation_needed(db_, nullptr, installByName);
}

// Statement. The library itself answers misuse, 0 or nothing for a statement that is null, as a finalised one is; only
// where it wouldn't, we do.

Result<std::shared_ptr<BVKSQLiteStatement>> BVKSQLiteStatement::statementWithSQL(std::string_view sql,
                                                                                 const std::shared_ptr<BVKSQLiteDatabase>& database) {
    if (!database) return sqliteError(SQLITE_MISUSE, nullptr);
    const std::string text = database->hasCFAdditions() ? normalizedToFormC(sql) : std::string(sql);
    // The older way to prepare: a step that fails then answers a plain error, as callers expect.
    sqlite3_stmt* statement = nullptr;
    // The size includes the closing null, which spares the library a copy. Only the first
    // statement in the text is compiled. Text with nothing but blanks or comments succeeds with a
    // null statement.
    const int code = sqlite3_prepare(database->sqlite3DB(), text.c_str(), int(text.size()) + 1, &statement, nullptr);
    if (code != SQLITE_OK) return sqliteError(code, database->sqlite3DB());
    return make<BVKSQLiteStatement>(statement, database->hasCFAdditions());
}

std::string BVKSQLiteStatement::normalized(std::string_view text) const {
    return hasCFAdditions_ ? normalizedToFormC(text) : std::string(text);
}

int BVKSQLiteStatement::finalizeStatement() {
    if (!statement_) return SQLITE_MISUSE;
    // The pointer is cleared as it is handed over, so a second call answers misuse instead of
    // freeing it twice.
    return sqlite3_finalize(std::exchange(statement_, nullptr));
}

// -1 tells a missing statement from one that has no parameters.
int BVKSQLiteStatement::parameterCount() const { return statement_ ? sqlite3_bind_parameter_count(statement_) : -1; }

int BVKSQLiteStatement::positionOfParameterNamed(std::string_view name) const {
    // The name includes its prefix, as in ":id". The answer is 0 for an unknown name and -1
    // without a statement.
    return statement_ ? sqlite3_bind_parameter_index(statement_, normalized(name).c_str()) : -1;
}

std::optional<std::string> BVKSQLiteStatement::nameOfParameterAtPosition(int position) const {
    // Positions of parameters begin at 1. A plain "?" has no name and gives nothing.
    const char* name = sqlite3_bind_parameter_name(statement_, position);
    if (!name) return std::nullopt;
    return normalized(name);
}

// Binding is allowed only before the first step or after a reset; in between SQLite answers
// misuse. Bound values survive a reset.
int BVKSQLiteStatement::bindSQLNullAtPosition(int position) { return sqlite3_bind_null(statement_, position); }
int BVKSQLiteStatement::bindDoubleAtPosition(int position, double value) { return sqlite3_bind_double(statement_, position, value); }
int BVKSQLiteStatement::bindInt32AtPosition(int position, int32_t value) { return sqlite3_bind_int(statement_, position, value); }
int BVKSQLiteStatement::bindLongLongAtPosition(int position, int64_t value) { return sqlite3_bind_int64(statement_, position, value); }

int BVKSQLiteStatement::bindBlobAtPosition(int position, const Data& data) {
    // Empty data is refused and leaves the parameter as it was; a NULL has to be bound by its own
    // method.
    if (data.empty()) return SQLITE_MISUSE;
    return sqlite3_bind_blob64(statement_, position, data.bytes(), data.size(), SQLITE_TRANSIENT);
}

int BVKSQLiteStatement::bindNumberAsDoubleAtPosition(int position, std::optional<Number> number) {
    return number ? bindDoubleAtPosition(position, number->real()) : SQLITE_MISUSE;
}
int BVKSQLiteStatement::bindNumberAsInt32AtPosition(int position, std::optional<Number> number) {
    // Keeps the low 32 bits only: 4294967297 is bound as 1.
    return number ? bindInt32AtPosition(position, int32_t(number->int64())) : SQLITE_MISUSE;
}
int BVKSQLiteStatement::bindNumberAsLongLongAtPosition(int position, std::optional<Number> number) {
    return number ? bindLongLongAtPosition(position, number->int64()) : SQLITE_MISUSE;
}

int BVKSQLiteStatement::bindStringAtPosition(int position, std::optional<std::string_view> string) {
    if (!string) return SQLITE_MISUSE;
    const std::string text = normalized(*string);
    // The normalised text lives only in this call, so the library has to copy it.
    return sqlite3_bind_text64(statement_, position, text.data(), text.size(), SQLITE_TRANSIENT, SQLITE_UTF8);
}

// Waits for a lock no longer than the busy timeout allows and then answers SQLITE_BUSY.
int BVKSQLiteStatement::stepRowWithTimeout() { return sqlite3_step(statement_); }

// Tries for as long as the database is busy, without a limit of its own. A caller that must not
// wait forever needs stepRowWithTimeout.
int BVKSQLiteStatement::stepRow() {
    while (true) {
        const int code = stepRowWithTimeout();
        if (code != SQLITE_BUSY) return code;
        // Nobody else knows this semaphore, so waiting for it is simply a pause.
        Semaphore().wait(busyPause);
    }
}

// With the older way to prepare, a failed step answers only a plain error and the reset tells the
// real code. That is why a full or read-only disk is remembered here and not at the step.
int BVKSQLiteStatement::reset() { return statement_ ? rememberingRefusal(sqlite3_reset(statement_)) : SQLITE_MISUSE; }

int BVKSQLiteStatement::resultColumnCount() const { return statement_ ? sqlite3_column_count(statement_) : -1; }
// Unlike the column count, this is 0 unless a row is ready to be read.
int BVKSQLiteStatement::rowDataCount() const { return statement_ ? sqlite3_data_count(statement_) : -1; }
int BVKSQLiteStatement::resultColumnTypeAtPosition(int position) const {
    // Positions of columns begin at 0. Ask for the type before reading the value, as a conversion
    // may leave it undefined.
    return statement_ ? sqlite3_column_type(statement_, position) : -1;
}

std::optional<std::string> BVKSQLiteStatement::resultColumnNameAtPosition(int position) const {
    const char* name = statement_ ? sqlite3_column_name(statement_, position) : nullptr;
    if (!name) return std::nullopt;
    return normalized(name);
}

std::optional<Data> BVKSQLiteStatement::resultBlobDataAtPosition(int position) const {
    const void* bytes = sqlite3_column_blob(statement_, position);  // null for an empty one
    if (!bytes) return std::nullopt;
    return Data(bytes, size_t(sqlite3_column_bytes(statement_, position)));
}

double BVKSQLiteStatement::resultDoubleAtPosition(int position) const { return sqlite3_column_double(statement_, position); }
int32_t BVKSQLiteStatement::resultInt32AtPosition(int position) const { return sqlite3_column_int(statement_, position); }
int64_t BVKSQLiteStatement::resultLongLongAtPosition(int position) const { return sqlite3_column_int64(statement_, position); }

std::optional<Number> BVKSQLiteStatement::resultNumberAtPosition(int position) const {
    if (!statement_) return std::nullopt;
    // Everything but a float is read as an integer: the text '12' gives 12 and NULL gives 0.
    if (resultColumnTypeAtPosition(position) == SQLITE_FLOAT) return Number(resultDoubleAtPosition(position));
    return Number(resultLongLongAtPosition(position));
}

std::optional<std::string> BVKSQLiteStatement::resultStringAtPosition(int position) const {
    auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement_, position));
    if (!text) return std::nullopt;
    // The size is asked for after the text, so that it fits the converted form. Text that isn't
    // valid UTF-8 gives nothing, just as NULL does.
    auto valid = textFromUtf8({text, size_t(sqlite3_column_bytes(statement_, position))});
    if (!valid) return std::nullopt;
    return normalized(*valid);
}

// Two kinds of nothing: SQL NULL is an empty Value, while no optional at all means that the column
// couldn't be read.
std::optional<Value> BVKSQLiteStatement::resultFoundationObjectAtPosition(int position) const {
    auto some = [](auto column) { return column ? std::optional<Value>(*column) : std::nullopt; };
    switch (resultColumnTypeAtPosition(position)) {
        case SQLITE_INTEGER:
        case SQLITE_FLOAT:
            return some(resultNumberAtPosition(position));
        case SQLITE_TEXT:
            return some(resultStringAtPosition(position));
        case SQLITE_BLOB:
            return some(resultBlobDataAtPosition(position));
        case SQLITE_NULL:
            return Value();
        // Also reached by the -1 that stands for a missing statement.
        default:
            return std::nullopt;
    }
}

std::optional<Array> BVKSQLiteStatement::resultRowArray() const {
    const int count = rowDataCount();
    if (count < 1) return std::nullopt;
    Array row;
    for (int column = 0; column < count; ++column) {
        auto object = resultFoundationObjectAtPosition(column);
        // One unreadable column discards the whole row, since leaving it out would shift the
        // positions of those after it.
        if (!object) return std::nullopt;
        row.push_back(std::move(*object));
    }
    return row;
}

std::optional<Dictionary> BVKSQLiteStatement::resultRowDictionary() const {
    Dictionary row;
    for (int column = 0; column < rowDataCount(); ++column) {
        auto name = resultColumnNameAtPosition(column);
        auto object = resultFoundationObjectAtPosition(column);
        // Here an unreadable column is merely left out. Of two columns with the same name the
        // later one wins.
        if (name && object) row[*name] = std::move(*object);
    }
    if (row.empty()) return std::nullopt;
    return row;
}

// Looks only for a closing semicolon outside of strings, comments and trigger bodies; it doesn't
// check the syntax.
bool BVKSQLiteStatement::isCompleteStatement(std::string_view sql) { return sqlite3_complete(std::string(sql).c_str()); }

// Doubles each quote inside and adds the outer ones: it's becomes 'it''s'.
std::string BVKSQLiteStatement::quoteAndEscapeString(std::string_view text) { return "'" + replaceAll(std::string(text), "'", "''") + "'"; }

}  // namespace dulm
