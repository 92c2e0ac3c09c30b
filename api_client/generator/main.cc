// api-generator TABLE FOLDER: writes FOLDER/TABLE.h and FOLDER/TABLE.cc. Run by the build, from the root of the sources.
#include <filesystem>
#include <fstream>
#include <iostream>

#include "api_client/generator/table.h"

using namespace dulm::api_generator;

// The flush makes a failed write show in the stream's state before it is tested, rather than pass
// unseen in the destructor.
static void writeGenerated(const std::filesystem::path& path, const std::string& text) {
    std::filesystem::create_directories(path.parent_path());
    if (!(std::ofstream(path) << text << std::flush)) throw std::runtime_error("can't write " + path.string());
}

int main(int count, char** arguments) {
    if (count != 3) {
        std::cerr << "usage: api-generator TABLE FOLDER\n";
        return 2;
    }
    // Names the file to read and also the results below FOLDER. It has to be relative, as an
    // absolute path would replace FOLDER when joined with /.
    const std::string path = arguments[1];
    try {
        std::ifstream lines(path);
        if (!lines) throw std::runtime_error("can't be read");
        const Table table = readTable(path, lines);
        // The text is complete before the file is opened, so an unknown type leaves an existing
        // header as it was.
        writeGenerated(std::filesystem::path(arguments[2]) / (path + ".h"), headerFor(table));
        writeGenerated(std::filesystem::path(arguments[2]) / (path + ".cc"), sourceFor(table));
    } catch (const std::exception& mistake) {
        std::cerr << path << ": " << mistake.what() << "\n";
        return 1;
    }
}
