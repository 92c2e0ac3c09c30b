#include "foundation/data/sqlite.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/text/unicode.h"

namespace dulm {
namespace {

using Database = std::shared_ptr<BVKSQLiteDatabase>;

Database inMemory(bool withCFAdditions = false, bool utf8 = true) {
    auto database = BVKSQLiteDatabase::databaseInMemory(withCFAdditions, utf8);
    EXPECT_TRUE(database) << database.error().description();
    return *database;
}

std::shared_ptr<BVKSQLiteStatement> prepare(const Database& database, std::string_view sql) {
    auto statement = BVKSQLiteStatement::statementWithSQL(sql, database);
    EXPECT_TRUE(statement) << sql << ": " << statement.error().description();
    return *statement;
}

/// The first column of every row; an error's text stands for the rest.
std::string answer(const Database& database, std::string_view sql) {
    auto prepared = BVKSQLiteStatement::statementWithSQL(sql, database);
    if (!prepared) return prepared.error().localizedDescription();
    std::string all;
    int code;
    while ((code = (*prepared)->stepRow()) == SQLiteRow)
        all += (all.empty() ? "" : " ") + (*prepared)->resultStringAtPosition(0).value_or("NULL");
    if (code != SQLiteDone) {
        EXPECT_EQ(code, SQLiteError);
        (*prepared)->finalizeStatement();
        all += database->lastErrorString();
    }
    return all;
}

TEST(SQLite, KeepsWhatIsBound) {
    auto database = inMemory();
    ASSERT_EQ(database->executeSQL("CREATE TABLE t (a, b, c, d, e, f)"), SQLiteOk);
    auto insert = prepare(database, "INSERT INTO t VALUES (?, ?, ?, ?, :name, ?)");
    EXPECT_EQ(insert->parameterCount(), 6);
    EXPECT_EQ(insert->positionOfParameterNamed(":name"), 5);
    EXPECT_EQ(insert->nameOfParameterAtPosition(5), ":name");
    EXPECT_EQ(insert->nameOfParameterAtPosition(1), std::nullopt);
    const Data blob("\0\1\2", 3);
    EXPECT_EQ(insert->bindBlobAtPosition(1, blob), SQLiteOk);
    EXPECT_EQ(insert->bindLongLongAtPosition(2, INT64_MIN), SQLiteOk);
    EXPECT_EQ(insert->bindNumberAsDoubleAtPosition(3, Number(2.5)), SQLiteOk);
    EXPECT_EQ(insert->bindInt32AtPosition(4, -7), SQLiteOk);
    EXPECT_EQ(insert->bindStringAtPosition(5, std::string("a'b\0c", 5)), SQLiteOk);
    EXPECT_EQ(insert->bindSQLNullAtPosition(6), SQLiteOk);
    EXPECT_EQ(insert->bindInt32AtPosition(7, 1), 25) << "out of range";
    EXPECT_EQ(insert->stepRow(), SQLiteDone);
    EXPECT_EQ(database->lastInsertRowID(), 1u);
    EXPECT_EQ(database->lastChangeCount(), 1);

    auto select = prepare(database, "SELECT * FROM t");
    EXPECT_EQ(select->resultRowArray(), std::nullopt) << "before the first row";
    ASSERT_EQ(select->stepRow(), SQLiteRow);
    EXPECT_EQ(select->resultBlobDataAtPosition(0), blob);
    EXPECT_EQ(select->resultLongLongAtPosition(1), INT64_MIN);
    EXPECT_EQ(select->resultInt32AtPosition(3), -7);
    const Value text = std::string("a'b\0c", 5);
    EXPECT_EQ(select->resultRowArray(), (Array{blob, INT64_MIN, 2.5, -7, text, Value()}));
    EXPECT_EQ(select->resultRowDictionary(),
              (Dictionary{{"a", blob}, {"b", INT64_MIN}, {"c", 2.5}, {"d", -7}, {"e", text}, {"f", Value()}}));
    EXPECT_EQ(select->stepRow(), SQLiteDone);
}

TEST(SQLite, AKilledProcessCommitsNothing) {
    SimulatedWorld world;
    auto database = inMemory();
    ASSERT_EQ(database->executeSQL("CREATE TABLE t (a)"), SQLiteOk);
    world.phone.kill();
    EXPECT_NE(database->executeSQL("INSERT INTO t VALUES (1)"), SQLiteOk);
    EXPECT_EQ(prepare(database, "SELECT a FROM t")->stepRow(), SQLiteDone);
}

TEST(SQLite, AnswersMisuseWithItsOwnCodes) {
    auto database = inMemory();
    EXPECT_EQ(database->executeSQL(std::nullopt), SQLiteMisuse);
    EXPECT_EQ(BVKSQLiteStatement::statementWithSQL("SELECT 1", nullptr).error().code(), SQLiteMisuse);
    EXPECT_EQ(BVKSQLiteStatement::statementWithSQL("SELEC 1", database).error().code(), SQLiteError);
    EXPECT_EQ(BVKSQLiteDatabase::databaseWithPath("/nowhere/at/all.db").error().code(), SQLiteCantOpen);

    auto select = prepare(database, "SELECT ?, x''");
    EXPECT_EQ(select->bindBlobAtPosition(1, Data()), SQLiteMisuse);
    EXPECT_EQ(select->bindStringAtPosition(1, std::nullopt), SQLiteMisuse);
    EXPECT_EQ(select->bindNumberAsInt32AtPosition(1, std::nullopt), SQLiteMisuse);
    ASSERT_EQ(select->stepRow(), SQLiteRow);
    EXPECT_EQ(select->resultFoundationObjectAtPosition(0), Value()) << "still unbound";
    EXPECT_EQ(select->resultBlobDataAtPosition(1), std::nullopt);
    EXPECT_EQ(select->resultRowArray(), std::nullopt) << "an empty blob voids the row";

    EXPECT_EQ(select->finalizeStatement(), SQLiteOk);
    EXPECT_EQ(select->finalizeStatement(), SQLiteMisuse);
    EXPECT_EQ(select->stepRow(), SQLiteMisuse);
    EXPECT_EQ(select->reset(), SQLiteMisuse);
    EXPECT_EQ(select->bindInt32AtPosition(1, 1), SQLiteMisuse);
    EXPECT_EQ(select->parameterCount(), -1);
    EXPECT_EQ(select->resultColumnTypeAtPosition(0), -1);
    EXPECT_EQ(select->resultInt32AtPosition(0), 0);
    EXPECT_EQ(select->resultNumberAtPosition(0), std::nullopt);
    EXPECT_EQ(select->resultColumnNameAtPosition(0), std::nullopt);
}

TEST(SQLite, AFailedStepAnswersAPlainErrorAndResetTellsTheReason) {
    auto database = inMemory();
    database->executeSQL("CREATE TABLE t (a UNIQUE); INSERT INTO t VALUES (1)");
    auto insert = prepare(database, "INSERT INTO t VALUES (1)");
    EXPECT_EQ(insert->stepRow(), SQLiteError);
    EXPECT_EQ(insert->reset(), 19) << "constraint";
    EXPECT_EQ(database->lastErrorString(), "UNIQUE constraint failed: t.a");
}

TEST(SQLite, WaitsForALockedFileInsteadOfSpinning) {
    SimulatedWorld world;
    const std::string path = pathAppending(NSFileManager::defaultManager().documentsFolder(), "a.db");
    auto writer = *BVKSQLiteDatabase::databaseWithPath(path), other = *BVKSQLiteDatabase::databaseWithPath(path);
    ASSERT_EQ(writer->executeSQL("CREATE TABLE t (a); BEGIN EXCLUSIVE"), SQLiteOk);
    auto insert = prepare(writer, "INSERT INTO t VALUES (1)");
    EXPECT_EQ(insert->stepRow(), SQLiteDone);
    EXPECT_EQ(insert->finalizeStatement(), SQLiteOk);

    auto timer = world.phone.background->after(1s, [&] { EXPECT_TRUE(writer->commit()); });
    const Duration before = world.engine.now();
    EXPECT_EQ(other->executeSQL("SELECT * FROM t"), SQLiteBusy);
    auto begin = prepare(other, "BEGIN EXCLUSIVE");
    EXPECT_EQ(begin->stepRowWithTimeout(), SQLiteBusy);
    EXPECT_EQ(begin->stepRow(), SQLiteDone);
    EXPECT_GE(world.engine.now() - before, 1s);
    EXPECT_LE(world.engine.now() - before, 1100ms);
    EXPECT_EQ(answer(other, "SELECT count(*) FROM t"), "1");
}

TEST(SQLite, AForgottenStatementMayOutliveItsDatabase) {
    auto database = inMemory(true);
    auto select = prepare(database, "SELECT 'abc' LIKE 'A%'");
    database = nullptr;
    EXPECT_EQ(select->stepRow(), SQLiteRow);
    EXPECT_EQ(select->resultInt32AtPosition(0), 1);
}

TEST(SQLite, UsesTheLibrarysOwnTextRulesWithoutTheAdditions) {
    auto database = inMemory();
    EXPECT_EQ(answer(database, "SELECT 'aXa' LIKE '%a'"), "1");
    EXPECT_EQ(answer(database, "SELECT 1 ORDER BY 'a' COLLATE numeric"), "no such collation sequence: numeric");
    database->setLikeComparisonOptions(kCFCompareCaseInsensitive);
    EXPECT_EQ(database->likeComparisonOptions(), 0u);
}

TEST(SQLite, FollowsUnicodeWithTheAdditions) {
    struct Case {
        std::string sql, answer;
    };
    const Case cases[] = {
        {"SELECT 'Résumé' LIKE 'resume'", "0"},
        {"SELECT 'RÉSUMÉ' LIKE 'résumé'", "1"},
        {"SELECT 'abc' LIKE 'a%'", "1"},
        {"SELECT 'abc' LIKE '%c'", "1"},
        {"SELECT 'aXa' LIKE '%a'", "0"},
        {"SELECT 'aXa' LIKE '%a%'", "1"},
        {"SELECT 'abc' LIKE 'a_c'", "1"},
        {"SELECT 'abc' LIKE 'ab__'", "0"},
        {"SELECT '' LIKE ''", "1"},
        {"SELECT 'x' LIKE ''", "0"},
        {"SELECT '100%' LIKE '100!%' ESCAPE '!'", "1"},
        {"SELECT '1000' LIKE '100!%' ESCAPE '!'", "0"},
        {"SELECT 'a' LIKE 'a!' ESCAPE '!'", "LIKE or GLOB CF implementation found escape character at end of pattern"},
        {"SELECT 'a' LIKE 'a' ESCAPE '!!'", "CF implementation ESCAPE expression must be single character"},
        {"SELECT 'a' LIKE NULL", "LIKE CF implementation missing pattern or value"},
        {"SELECT 'Abc' GLOB 'abc'", "0"},
        {"SELECT 'abc' GLOB '?[a-c]*'", "1"},
        {"SELECT 'a]c' GLOB 'a[]x]c'", "1"},
        {"SELECT 'a-c' GLOB 'a[x-]c'", "1"},
        {"SELECT 'abc' GLOB 'a[^b]c'", "0"},
        {"SELECT 'xyz7' GLOB '*[0-9]'", "1"},
        {"SELECT 'abc' GLOB 'a[b'", "LIKE or GLOB CF implementation found unclosed character set"},
        {"SELECT 'abc' GLOB '[^'", "LIKE or GLOB CF implementation found unclosed character set after negation"},
        {"SELECT 'abc' GLOB '[]'", "LIKE or GLOB CF implementation found unclosed character set after escaped ]"},
        {"SELECT upper('straße é')", "STRASSE É"},
        {"SELECT lower('ÀB')", "àb"},
        {"SELECT lower(NULL)", "LOWER/UPPER CF implementation got bad args"},
        {"SELECT 'file10' < 'file9' COLLATE numeric", "0"},
        {"SELECT 'file10' < 'file9'", "1"},
        {"SELECT 'É' = 'é' COLLATE nocase", "1"},
        {"WITH t(a) AS (VALUES ('b'), ('A'), ('c')) SELECT a FROM t ORDER BY a COLLATE NoCase_Reverse", "c b A"},
        {"SELECT 1 ORDER BY 'a' COLLATE foo_bar", "no such collation sequence: foo_bar"},
    };
    for (bool utf8 : {true, false}) {
        auto database = inMemory(true, utf8);
        EXPECT_EQ(answer(database, "PRAGMA encoding"), utf8 ? "UTF-8" : "UTF-16le");
        for (auto& [sql, expected] : cases) EXPECT_EQ(answer(database, sql), expected) << sql << (utf8 ? "" : " in UTF-16");
        database->setLikeComparisonOptions(kCFCompareCaseInsensitive | kCFCompareDiacriticInsensitive | kCFCompareAnchored);
        EXPECT_EQ(database->likeComparisonOptions(), 129u) << "only what may be set";
        EXPECT_EQ(answer(database, "SELECT 'Résumé' LIKE 'resume'"), "1");
    }
}

TEST(SQLite, QuotesAndRecognisesStatements) {
    EXPECT_EQ(BVKSQLiteStatement::quoteAndEscapeString("it's"), "'it''s'");
    EXPECT_TRUE(BVKSQLiteStatement::isCompleteStatement("SELECT ';';"));
    EXPECT_FALSE(BVKSQLiteStatement::isCompleteStatement("SELECT ';"));
}

}  // namespace
}  // namespace dulm
