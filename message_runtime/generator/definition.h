#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <vector>

// What a definition file says, as the parser reads it and the checker completes it.
namespace generator {

struct Place {
    std::string file;
    int line = 0, column = 0;
};

struct Error : std::runtime_error {
    Error(const Place& place, const std::string& what)
        : runtime_error(place.file + ":" + std::to_string(place.line) + ":" + std::to_string(place.column) + ": " + what) {}
};

struct Constant {
    enum Kind { Name, Integer, Real, Text } kind = Name;
    std::string text;  // as written; of a text, its bytes
    bool negative = false;
    uint64_t integer = 0;  // without its sign
    double real = 0;
    Place place;
};

struct Message;
struct Enum;
struct File;

struct Field {
    Place place;
    std::string label, typeName, name, jsonName;
    uint32_t number = 0;
    bool packed = false, group = false;
    std::optional<Constant> standard;

    // Found by the checker.
    std::string type;  // the runtime's name of it: "Int32"
    const Message* message = nullptr;
    const Enum* enumeration = nullptr;
    std::string accessor;
    uint32_t offset = 0;

    bool repeated() const { return label == "repeated"; }
    bool isMessage() const { return message; }
};

struct Extension {
    Field field;
    std::string extendeeName;
    const Message* extendee = nullptr;
    const Message* scope = nullptr;  // null: the file
};

struct EnumValue {
    Place place;
    std::string name, shortName;
    int32_t number = 0;
};

struct Enum {
    Place place;
    std::string name, className;
    const File* file = nullptr;
    std::vector<EnumValue> values;
};

struct Range {
    uint32_t start, end;  // not including the end
};

struct Message {
    Place place;
    std::string name, className;
    const File* file = nullptr;
    std::vector<Field> fields;  // by ascending number once checked
    std::vector<std::unique_ptr<Message>> messages;
    std::vector<std::unique_ptr<Enum>> enums;
    std::vector<Range> extensionRanges;
    std::vector<Extension> extensions;
    bool messageSet = false;
    uint32_t storageSize = 0;
};

struct Import {
    Place place;
    std::string path;
    bool isPublic = false;
    const File* file = nullptr;
};

struct File {
    std::string path, package, prefix, root;
    std::vector<Import> imports;
    std::vector<std::unique_ptr<Message>> messages;
    std::vector<std::unique_ptr<Enum>> enums;
    std::vector<Extension> extensions;  // those inside messages, too, once checked
};

/// Reads one file's text. What is wrong comes as an Error that says where and what was expected.
std::unique_ptr<File> parse(const std::string& path, const std::string& text);

/// Every file that was needed, by its path from the root of the tree; imports are read on the way.
class Definitions {
public:
    explicit Definitions(std::string root) : root_(std::move(root)) {}
    const File& load(const std::string& path, const Place& from = {});

private:
    std::string root_;
    std::map<std::string, std::unique_ptr<File>> files_;
    std::vector<std::string> loading_;
};

/// Resolves names, checks what the language demands, and lays out the storage of messages.
void check(File& file);

/// "debug_line" is debugLine, "TIMETABLE24H" Timetable24H.
std::string camelCase(const std::string& name, bool capital);

std::string headerOf(const File& file);
std::string sourceOf(const File& file);
/// A function that lists the files of a family.
std::string familySource(const std::string& family, const std::vector<const File*>& files);

}  // namespace generator
