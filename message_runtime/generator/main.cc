// Makes C++ of message definitions; the build runs it for every family.
//
//     message-generator ROOT OUTPUT FAMILY FILE...
//
// Reads FILEs, which are paths from ROOT, and writes OUTPUT/FILE.h, OUTPUT/FILE.cc and OUTPUT/FAMILY_files.cc. What hasn't
// changed isn't touched.
#include <filesystem>
#include <fstream>
#include <iostream>
#include <iterator>

#include "message_runtime/generator/definition.h"

namespace {

void write(const std::filesystem::path& path, const std::string& text) {
    std::ifstream present(path, std::ios::binary);
    if (present && std::string{std::istreambuf_iterator<char>(present), {}} == text) return;
    std::filesystem::create_directories(path.parent_path());
    std::ofstream(path, std::ios::binary) << text;
    if (!std::ifstream(path)) throw std::runtime_error("can't write " + path.string());
}

}  // namespace

int main(int count, char** arguments) try {
    if (count < 4) {
        std::cerr << "usage: message-generator ROOT OUTPUT FAMILY FILE...\n";
        return 2;
    }
    const std::string root = arguments[1], output = arguments[2], family = arguments[3];
    generator::Definitions definitions(root);
    std::vector<const generator::File*> files;
    for (int i = 4; i < count; ++i) files.push_back(&definitions.load(arguments[i]));
    for (auto* file : files) {
        write(output + "/" + file->path + ".h", headerOf(*file));
        write(output + "/" + file->path + ".cc", sourceOf(*file));
    }
    write(output + "/" + family + "_files.cc", familySource(family, files));
    return 0;
} catch (const std::exception& error) {
    std::cerr << error.what() << "\n";
    return 1;
}
