// The generator as the build runs it: what it says about wrong definitions, and when it touches a file.
#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "platform/base/text.h"

namespace dulm {
namespace {

namespace fs = std::filesystem;

// Each test works in a folder of its own, which holds both the definitions it writes and the
// generator's output in "out", so no test sees what another left behind.
class Generator : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp() writes the real name over the six X's, so it needs a string that may be
        // changed.
        std::string pattern = fs::temp_directory_path() / "generator-XXXXXX";
        folder_ = mkdtemp(pattern.data());
    }
    void TearDown() override { fs::remove_all(folder_); }

    // The temporary stream closes at the end of the statement, so the file is complete before
    // run() starts the generator.
    void write(const std::string& name, const std::string& text) { std::ofstream(folder_ / name) << text; }
    /// What it complains about, without the line's end.
    std::string run(const std::string& file) {
        // The generator must lie in the same directory as the test's own executable; the working
        // directory doesn't matter.
        const auto program = fs::read_symlink("/proc/self/exe").parent_path() / "message-generator";
        // The paths reach the shell as quoted variables, so blanks in them do no harm. The file's
        // name is pasted in bare and has to be a plain word.
        setenv("generator", program.c_str(), true);
        setenv("folder", folder_.c_str(), true);
        std::string said;
        FILE* pipe = popen(("\"$generator\" \"$folder\" \"$folder/out\" family " + file + " 2>&1").c_str(), "r");
        // An int, because a char couldn't tell EOF from the byte 0xFF.
        for (int c; (c = fgetc(pipe)) != EOF;) said += char(c);
        const int status = pclose(pipe);
        // Checked on every run: a failure has to say something, and a success has to be silent.
        EXPECT_EQ(status != 0, !said.empty());
        return trim(said);
    }
    fs::path folder_;
};

TEST_F(Generator, SaysWhereADefinitionIsWrongAndWhatWasExpected) {
    // Only the row about extensions imports this file. The row that names Hidden doesn't, so the
    // type stays unknown there although the file exists.
    write("other.proto", "syntax = \"proto2\";\nmessage Hidden {}\nmessage Open { extensions 5 to 9; }");
    // Lines and columns count from 1: in "  optional int32 a 1;" the last 1 stands in column 20.
    // Some rows lie one step beyond a limit, such as 2147483648 for an int32, or extension 10
    // after the range 5 to 9.
    struct {
        const char *text, *said;
    } const table[] = {
        {"message A {}", "1:1: expected \"syntax\" but found \"message\""},
        {"syntax = \"proto3\";", "1:10: expected \"proto2\""},
        {"syntax = \"proto2\";\nmessage A {\n  optional int32 a 1;\n}", "3:20: expected \"=\" but found \"1\""},
        {"syntax = \"proto2\";\nmessage A {\n  int32 a = 1;\n}",
         "3:3: expected \"optional\", \"required\" or \"repeated\" but found \"int32\""},
        {"syntax = \"proto2\";\nmessage A {", "2:12: expected \"optional\", \"required\" or \"repeated\" but found the end of the file"},
        {"syntax = \"proto2\";\nmessage A { optional int32 a = 0; }", "2:32: expected a field number from 1 to 536870911"},
        {"syntax = \"proto2\";\nmessage A { optional int32 a = 1; optional bool b = 1; }", "2:49: field number 1 already belongs to \"a\""},
        {"syntax = \"proto2\";\nmessage A { optional int32 a_b = 1; optional bool aB = 2; }",
         "2:51: another field is already called \"aB\""},
        {"syntax = \"proto2\";\nmessage A { optional Hidden a = 1; }", "2:29: there is no type \"Hidden\" here; is its file imported?"},
        {"syntax = \"proto2\";\nimport \"none.proto\";", "2:1: there is no file \"none.proto\""},
        {"syntax = \"proto2\";\nimport \"wrong.proto\";", "2:1: \"wrong.proto\" imports itself"},
        {"syntax = \"proto2\";\nenum E { A = 1; }\nmessage M { optional E e = 1 [default = B]; }",
         "3:41: expected a value of \"E\" as the default of \"e\""},
        {"syntax = \"proto2\";\nmessage A { optional int32 a = 1 [default = 2147483648]; }",
         "2:45: expected a int32 as the default of \"a\""},
        {"syntax = \"proto2\";\nmessage A { repeated string a = 1 [packed = true]; }",
         "2:29: only a repeated field of numbers can be packed"},
        {"syntax = \"proto2\";\nimport \"other.proto\";\nextend Open { optional int32 a = 10; }",
         "3:30: \"Open\" keeps no number 10 for extensions"},
        {"syntax = \"proto2\";\nmessage A {}\nmessage A {}", "3:1: \"A\" is defined twice"},
    };
    // The rows share one file name, and the row that imports "wrong.proto" needs that name to
    // import itself.
    for (auto& row : table) {
        write("wrong.proto", row.text);
        EXPECT_EQ(run("wrong.proto"), std::string("wrong.proto:") + row.said) << row.text;
    }
}

TEST_F(Generator, LeavesAloneWhatHasNotChanged) {
    write("a.proto", "syntax = \"proto2\";\nmessage A {}");
    ASSERT_EQ(run("a.proto"), "");
    const auto header = folder_ / "out/a.proto.h";
    // An hour back, so that a rewrite shows even where file times are coarse, and the test needn't
    // wait.
    const auto long_ago = fs::last_write_time(header) - std::chrono::hours(1);
    fs::last_write_time(header, long_ago);
    // The definition's file changes but the message doesn't, so the header must keep its old time.
    write("a.proto", "syntax = \"proto2\";\n// Told better.\nmessage A {}");
    ASSERT_EQ(run("a.proto"), "");
    EXPECT_EQ(fs::last_write_time(header), long_ago);
    // The opposite case: without it, a generator that never writes a header twice would pass.
    write("a.proto", "syntax = \"proto2\";\nmessage B {}");
    ASSERT_EQ(run("a.proto"), "");
    EXPECT_NE(fs::last_write_time(header), long_ago);
}

}  // namespace
}  // namespace dulm
