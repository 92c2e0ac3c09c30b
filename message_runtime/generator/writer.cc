/*
 * Turns a resolved File into C++ text: a header with classes and enums, a source with the constant
 * tables that describe them, and a list that joins the files of a family. It reads class names,
 * accessors, offsets, types and links between files that the parser doesn't set, so a step between
 * the two has to fill them in. Header and source must agree on names, since one declares the
 * tables that the other defines. They must also agree on the order of fields, since an accessor
 * knows its field by its index in the table.
 */
#include <bit>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <functional>
#include <set>

#include "message_runtime/generator/definition.h"

namespace generator {

namespace {

/// Builds text with "{0}", "{1}" … replaced.
template <class... A>
std::string fill(const std::string& pattern, const A&... arguments) {
    // Text that is put in isn't scanned again, so a default text containing {0} comes out
    // unchanged. Braces that don't enclose exactly one digit are copied: in "{{0}," the first
    // brace stays and the rest is replaced. A pattern must not use a number for which there is no
    // argument.
    const std::string values[] = {std::string(arguments)...};
    std::string result;
    for (size_t i = 0; i < pattern.size(); ++i) {
        if (pattern[i] == '{' && i + 2 < pattern.size() && pattern[i + 2] == '}' && pattern[i + 1] >= '0' && pattern[i + 1] <= '9') {
            result += values[pattern[i + 1] - '0'];
            i += 2;
        } else {
            result += pattern[i];
        }
    }
    return result;
}

std::string text(uint64_t number) { return std::to_string(number); }

// Escapes with exactly three octal digits because C++ reads no more than three: a line feed
// followed by 1 becomes \0121, and the 1 stays a character of its own. Bytes above 0x7E are caught
// whether char is signed, where they are negative, or not. Escaping the question mark rules out
// trigraphs.
std::string stringLiteral(const std::string& bytes) {
    std::string result = "\"";
    for (char c : bytes) {
        char escaped[8];
        std::snprintf(escaped, sizeof escaped, "\\%03o", uint8_t(c));
        if (c < 0x20 || c > 0x7E || c == '"' || c == '\\' || c == '?')
            result += escaped;
        else
            result += c;
    }
    return result + "\"";
}

std::string capitalised(std::string name) {
    if (name[0] >= 'a' && name[0] <= 'z') name[0] -= 32;
    return name;
}

/// Classes without a prefix have names that anybody might use, so they get a namespace of their own.
std::string spaceOf(const File& file) { return file.prefix.empty() ? "dulm::messages" : "dulm"; }
// Generated code stands in dulm or in dulm::messages, and the short form messages::X is found from
// both.
std::string shortSpaceOf(const File& file) { return file.prefix.empty() ? "messages::" : ""; }

/// The tag manager's classes stand on their own copy of the runtime.
bool isTagManagers(const File& file) { return file.prefix.starts_with("TAGP"); }

/// A class or an enum as code of any file may call it.
template <class T>
std::string nameOf(const T& type) {
    return shortSpaceOf(*type.file) + type.className;
}

std::string fileTable(const File& file) { return shortSpaceOf(file) + file.root + "File"; }

/// What a file needs of others, declared in their namespaces.
class Foreign {
public:
    // Takes the declaration without its semicolon. The map and the sets drop repeats and sort, so
    // the text doesn't depend on the order in which fields ask for things.
    void add(const File& file, const std::string& declaration) { declarations_[spaceOf(file)].insert(declaration); }
    std::string text() const {
        std::string out;
        for (auto& [space, all] : declarations_) {
            out += "namespace " + space + " {\n";
            for (auto& one : all) out += one + ";\n";
            out += "}\n";
        }
        return out;
    }

private:
    std::map<std::string, std::set<std::string>> declarations_;
};

/// What a getter answers for one value.
std::string cppType(const Field& field) {
    // The order of the tests matters: Float has to be caught before the last line, where a type
    // beginning with F counts as an unsigned integer. For a repeated field this is the type of one
    // element; callers add the container.
    if (field.message) return "std::shared_ptr<" + nameOf(*field.message) + ">";
    if (field.enumeration) return nameOf(*field.enumeration);
    if (field.type == "String") return "std::string";
    if (field.type == "Data") return "Data";
    if (field.type == "Bool") return "bool";
    if (field.type == "Float") return "float";
    if (field.type == "Double") return "double";
    const std::string width = field.type.ends_with("64") ? "64_t" : "32_t";
    return (field.type[0] == 'U' || field.type[0] == 'F' ? "uint" : "int") + width;
}

/// An enum reads as its first value where none is declared.
int32_t enumDefault(const Field& field) {
    // The declared default is looked up by name. The fall back to values[0] needs an enum with at
    // least one value, which the parser ensures.
    for (auto& value : field.enumeration->values)
        if (field.standard && value.name == field.standard->text) return value.number;
    return field.enumeration->values[0].number;
}

int64_t signedValue(const Constant& constant) { return int64_t(constant.negative ? 0 - constant.integer : constant.integer); }

// Answers the default as raw bits, which record writes as an unsigned number. A Float 1.0 gives
// 1065353216, its 32-bit pattern. An integer -1 is widened with its sign to 18446744073709551615,
// while an enum's -1 stays within 32 bits as 4294967295. Zero stands both for no default and for a
// default of 0.
uint64_t defaultBits(const Field& field) {
    if (field.enumeration) return uint32_t(enumDefault(field));
    if (!field.standard) return 0;
    auto& constant = *field.standard;
    if (field.type == "Bool") return constant.text == "true";
    if (field.type == "Float") return std::bit_cast<uint32_t>(float(constant.real));
    if (field.type == "Double") return std::bit_cast<uint64_t>(constant.real);
    return uint64_t(signedValue(constant));
}

std::string realLiteral(double value, bool isFloat) {
    const std::string limits = std::string("std::numeric_limits<") + (isFloat ? "float" : "double") + ">::";
    if (std::isnan(value)) return limits + "quiet_NaN()";
    if (std::isinf(value)) return (value < 0 ? "-" : "") + limits + "infinity()";
    char digits[40];
    // 9 digits for a float and 17 for a double are enough to read the same value back. A whole
    // number prints without point or exponent, so 3 gets ".0" below: 3f would be no valid literal,
    // 3.0f is.
    std::snprintf(digits, sizeof digits, isFloat ? "%.9g" : "%.17g", value);
    std::string result = digits;
    if (result.find_first_of(".e") == std::string::npos) result += ".0";
    return result + (isFloat ? "f" : "");
}

/// ", -1": what the getter of an unset number answers, where that isn't 0.
std::string defaultArgument(const Field& field) {
    if (field.enumeration) return enumDefault(field) ? ", " + std::to_string(enumDefault(field)) : "";
    if (!field.standard) return "";
    auto& constant = *field.standard;
    if (field.type == "Bool") return constant.text == "true" ? ", true" : "";
    if (field.type == "Float" || field.type == "Double") return ", " + realLiteral(constant.real, field.type == "Float");
    // What gets this far is an integer: 7 gives ", 7u" and -5 gives ", -5". The u makes
    // 18446744073709551615 a valid literal. The least 64-bit number needs its name because C++
    // reads the minus apart from 9223372036854775808, which fits no signed 64-bit type.
    if (constant.integer == 0) return "";
    if (!constant.negative) return ", " + text(constant.integer) + "u";
    if (constant.integer == uint64_t(1) << 63) return ", INT64_MIN";
    if (constant.integer == uint64_t(1) << 31) return ", INT32_MIN";
    return ", -" + text(constant.integer);
}

template <class F>
void forEachMessage(const std::vector<std::unique_ptr<Message>>& messages, F&& function) {
    // Visits a message before the messages nested in it. The same function object is handed down
    // by reference, so what it gathers is shared over all depths.
    for (auto& message : messages) {
        function(*message);
        forEachMessage(message->messages, function);
    }
}

template <class F>
void forEachEnum(const File& file, F&& function) {
    for (auto& one : file.enums) function(*one);
    forEachMessage(file.messages, [&](auto& message) {
        for (auto& one : message.enums) function(*one);
    });
}

template <class F>
void forEachField(const File& file, F&& function) {
    forEachMessage(file.messages, [&](auto& message) {
        for (auto& field : message.fields) function(field);
    });
    for (auto& extension : file.extensions) function(extension.field);
}

// place is the field's index in message.fields. tableOfMessage writes the _fields table in that
// same order, so the index finds the field's record at run time; changing one order without the
// other would pair accessors with wrong records. The test for repeated comes first because a
// repeated field can also have a message or an enum.
std::string accessors(const Field& field, size_t place) {
    const std::string name = field.accessor, setter = capitalised(name), type = cppType(field);
    const std::string index = text(place), offset = text(field.offset);
    std::string code;
    if (field.repeated()) {
        code = fill(
            "    PBArrayOf<{0}> {1}() const { return arrayAt({2}); }\n"
            "    void set{3}(const PBArrayOf<{0}>& array) { setArrayAt({2}, array.array()); }\n",
            type, name, index, setter);
    } else if (field.message) {
        code = fill(
            "    {0} {1}() const { return messageAt<{4}>({2}); }\n"
            "    void set{3}(const {0}& message) { setMessageAt({2}, message); }\n",
            type, name, index, setter, nameOf(*field.message));
    } else if (field.enumeration) {
        code = fill(
            "    {0} {1}() const { return {0}(valueAt<int32_t>({2}, {4}{5})); }\n"
            "    void set{3}({0} value) { setValueAt({2}, {4}, int32_t(value)); }\n",
            type, name, index, setter, offset, defaultArgument(field));
    } else if (field.type == "String" || field.type == "Data") {
        const std::string kind = field.type == "String" ? "text" : "data";
        std::string before, argument;
        // The getter answers a reference, so a default text has to live in a static of the
        // generated function. Its size is passed along because the bytes may include zeros, at
        // which a plain C string would end.
        if (field.standard && !field.standard->text.empty()) {
            before =
                fill("static const {0} standard({1}, {2}); ", type, stringLiteral(field.standard->text), text(field.standard->text.size()));
            argument = ", standard";
        }
        code = fill(
            "    const {0}& {1}() const { {6}return {4}At({2}, {5}{7}); }\n"
            "    void set{3}({0} value) { set{8}At({2}, std::move(value)); }\n",
            type, name, index, setter, kind, offset, before, argument, capitalised(kind));
    } else {
        code = fill(
            "    {0} {1}() const { return valueAt<{0}>({2}, {4}{5}); }\n"
            "    void set{3}({0} value) { setValueAt({2}, {4}, value); }\n",
            type, name, index, setter, offset, defaultArgument(field));
    }
    return code +
           fill("    bool has{0}() const { return hasAt({1}); }\n    void setHas{0}(bool has) { setHasAt({1}, has); }\n", setter, index);
}

std::string scopeName(const Extension& extension, const File& file) { return extension.scope ? extension.scope->className : file.root; }

std::string extensionAccessor(const Extension& extension, const File& file) {
    auto type = cppType(extension.field);
    if (extension.field.repeated()) type = "std::vector<" + type + ">";
    return fill("    static PBExtensionOf<{0}> {1}() { return {{2}_{1}}; }\n", type, extension.field.accessor, scopeName(extension, file));
}

std::string flagsOf(const Field& field, bool messageSetItem) {
    std::string flags = "PBField" + capitalised(field.label);
    if (field.packed) flags += " | PBFieldPackable";
    if (field.standard) flags += " | PBFieldHasDefault";
    if (messageSetItem) flags += " | PBFieldMessageSetItem";
    return flags;
}

// Follows the protobuf wire format. The test for packed comes first, since a packed list of
// Doubles is one length-delimited block, 2, and not a row of 64-bit values, 1. What no test
// catches is a varint, 0.
uint32_t wireType(const Field& field) {
    if (field.packed || field.type == "Data" || field.type == "String" || field.type == "Message") return 2;
    if (field.type == "Group") return 3;
    if (field.type == "Double" || field.type.ends_with("ixed64")) return 1;
    return field.type == "Float" || field.type.ends_with("ixed32") ? 5 : 0;
}

/// The part of a record that fields and extensions share.
std::string record(const Field& field, const std::string& name, bool messageSetItem = false) {
    // The first brace is copied by fill and opens the record; the last line closes it. The tag
    // joins number and wire type: a String field with number 1 gets 1 << 3 | 2 = 10.
    std::string code = fill("{{0}, {1}, {2}, PBType{3}, {4}, {5}", stringLiteral(name), stringLiteral(field.name), text(field.number),
                            field.type, flagsOf(field, messageSetItem), text(field.number << 3 | wireType(field)));
    std::string reference = "nullptr", standard;
    if (field.message) reference = "&" + nameOf(*field.message) + "_descriptor";
    if (field.enumeration) reference = "&" + nameOf(*field.enumeration) + "EnumDescriptor";
    if (field.repeated() || field.message)
        standard = "";
    else if (field.standard && field.standard->kind == Constant::Text)
        standard = "{" + text(field.standard->text.size()) + ", " + stringLiteral(field.standard->text) + "}";
    else if (const uint64_t bits = defaultBits(field))
        standard = "{" + text(bits) + "u}";
    code += ", " + text(field.offset);
    // The values are positional, so the reference is spelled nullptr only where a default follows
    // it. An Int32 field with default 42 ends in "nullptr, {42u}"; without a default it ends after
    // the offset. With default 0 it ends there too, and just the flag PBFieldHasDefault tells that
    // one was declared.
    if (reference != "nullptr" || !standard.empty()) code += ", " + reference;
    if (!standard.empty()) code += ", " + standard;
    return code + "}";
}

}  // namespace

std::string headerOf(const File& file) {
    Foreign foreign;
    // The generated header doesn't include the headers of other files; it only declares the types
    // that its fields and extensions take from them. Naming int32_t as the underlying type makes
    // such an enum usable by value without its list of values.
    forEachField(file, [&](auto& field) {
        if (field.message && field.message->file != &file) foreign.add(*field.message->file, "class " + field.message->className);
        if (field.enumeration && field.enumeration->file != &file)
            foreign.add(*field.enumeration->file, "enum class " + field.enumeration->className + " : int32_t");
    });

    std::string out = "// Generated from " + file.path + ". Changes belong there.\n#pragma once\n";
    out += fill("#include \"message_runtime/{0}.h\"\n\n", isTagManagers(file) ? "tag_manager_copy" : "generated_message") + foreign.text() +
           "\nnamespace " + spaceOf(file) + " {\n\n";
    forEachMessage(file.messages, [&](auto& message) { out += "class " + message.className + ";\n"; });
    forEachMessage(file.messages, [&](auto& message) { out += "extern const PBDescriptor " + message.className + "_descriptor;\n"; });
    // Accessors of extensions refer to these objects, those inside message classes too. So
    // file.extensions has to hold the extensions declared within messages as well, with scope set,
    // although the parser puts them in their message.
    for (auto& extension : file.extensions)
        out += "extern const PBExtensionField " + scopeName(extension, file) + "_" + extension.field.accessor + ";\n";

    // Enums are written before the classes because getters answer them by value and setters
    // convert them to int32_t.
    forEachEnum(file, [&](auto& one) {
        out += "\nenum class " + one.className + " : int32_t {\n";
        for (auto& value : one.values)
            out += "    " + value.shortName + " = " + (value.number == INT32_MIN ? "INT32_MIN" : std::to_string(value.number)) + ",\n";
        out += "};\nextern const PBEnumDescriptor " + one.className + "EnumDescriptor;\n";
    });
    forEachMessage(file.messages, [&](auto& message) {
        out += fill(
            "\nclass {0} final : public {1} {\npublic:\n    using {1}::{1};\n"
            "    static const PBDescriptor& descriptorOfClass() { return {0}_descriptor; }\n",
            message.className, isTagManagers(file) ? "TAGPBGeneratedMessage" : "PBGeneratedMessage");
        for (size_t i = 0; i < message.fields.size(); ++i) out += "\n" + accessors(message.fields[i], i);
        for (auto& extension : message.extensions) out += "\n" + extensionAccessor(extension, file);
        out += "};\n";
    });
    out += fill("\nextern const PBFile {0}File;\nstruct {0} {\n    static const PBExtensionRegistry* extensionRegistry();\n", file.root);
    for (auto& extension : file.extensions)
        if (!extension.scope) out += extensionAccessor(extension, file);
    return out + "};\n\n}  // namespace " + spaceOf(file) + "\n";
}

/// What the file's tables need of other files.
static std::string foreignTables(const File& file) {
    // The file's own messages and enums are left out, as its header declares them. Imports are
    // added even if no field uses them, because tableOfFile points to the File of each import.
    Foreign foreign;
    const auto needMessage = [&](const Message& message) {
        if (message.file != &file) foreign.add(*message.file, "extern const PBDescriptor " + message.className + "_descriptor");
    };
    forEachField(file, [&](auto& field) {
        if (field.message) needMessage(*field.message);
        if (field.enumeration && field.enumeration->file != &file)
            foreign.add(*field.enumeration->file, "extern const PBEnumDescriptor " + field.enumeration->className + "EnumDescriptor");
    });
    for (auto& extension : file.extensions) needMessage(*extension.extendee);
    for (auto& import : file.imports) foreign.add(*import.file, "extern const PBFile " + import.file->root + "File");
    return foreign.text();
}

static std::string tableOfEnum(const Enum& one) {
    std::set<int32_t> numbers;
    std::string out = "\nstatic constexpr PBEnumValueDescriptor " + one.className + "_values[] = {\n";
    for (auto& value : one.values) {
        numbers.insert(value.number);
        out += fill("    {{0}, {1}, {2}},\n", stringLiteral(value.shortName), stringLiteral(value.name),
                    value.number == INT32_MIN ? "INT32_MIN" : std::to_string(value.number));
    }
    // The set has dropped repeated numbers, so the values are without gaps exactly if the span
    // equals the count: 0, 1, 2, 2 gives 3 and 3, so true; 0, 1, 5 gives 6 and 3, so false. The
    // span is taken in 64 bits because the distance from INT32_MIN to INT32_MAX overflows 32.
    const int64_t least = *numbers.begin(), greatest = *numbers.rbegin();
    return out + fill("};\nconstinit const PBEnumDescriptor {0}EnumDescriptor = {\"{0}\", {0}_values, {1}, int32_t({2}), int32_t({3})};\n",
                      one.className, greatest - least + 1 == int64_t(numbers.size()) ? "true" : "false", std::to_string(least),
                      std::to_string(greatest));
}

/// Writes a static array, and answers its name; "{}" for an empty one.
template <class Items, class Text>
static std::string arrayOf(std::string& out, const std::string& type, const std::string& name, const Items& items, Text text) {
    // C++ has no arrays without elements, so nothing is written for an empty list. Otherwise the
    // array goes into out, and callers must do this before they append the table that uses the
    // name.
    if (items.empty()) return "{}";
    out += "static constexpr " + type + " " + name + "[] = {";
    for (auto& item : items) out += text(item) + ", ";
    out += "};\n";
    return name;
}

static std::string tableOfMessage(const Message& message, const File& file) {
    const std::string& name = message.className;
    std::string out = "\n";
    std::string fields = "{}";
    if (!message.fields.empty()) {
        fields = name + "_fields";
        out += "static constexpr PBFieldDescriptor " + fields + "[] = {\n";
        for (auto& field : message.fields) out += "    {" + record(field, field.accessor) + "},\n";
        out += "};\n";
    }
    const auto enums = arrayOf(out, "const PBEnumDescriptor*", name + "_enums", message.enums,
                               [](auto& one) { return "&" + one->className + "EnumDescriptor"; });
    const auto ranges = arrayOf(out, "PBExtensionRange", name + "_ranges", message.extensionRanges,
                                [](auto& range) { return "{" + text(range.start) + ", " + text(range.end) + "}"; });
    // constinit makes the compiler refuse a table that would need code at start-up, so tables of
    // different files can point at each other whatever the order of initialisation. The constant
    // is visible to other files because the header has declared it extern.
    return out + fill("constinit const PBDescriptor {0}_descriptor = {\"{0}\", {1}, {2}, {3}, {4}, {5}, constructMessage<{0}>{6}};\n", name,
                      fields, enums, ranges, text(message.storageSize), message.messageSet ? "true" : "false",
                      isTagManagers(file) ? ", PBCopy::TagManager" : "");
}

static std::string nameOfExtension(const Extension& extension, const File& file) {
    return scopeName(extension, file) + "_" + extension.field.accessor;
}

static std::string tableOfExtension(const Extension& extension, const File& file) {
    const std::string name = nameOfExtension(extension, file);
    // A group or a repeated extension of a message set is not flagged as an item; it keeps its
    // ordinary flags.
    const bool item = extension.extendee->messageSet && extension.field.type == "Message" && !extension.field.repeated();
    return fill("constinit const PBExtensionField {0} = {{1}, &{2}_descriptor};\n", name, record(extension.field, name, item),
                nameOf(*extension.extendee));
}

static std::string tableOfFile(const File& file) {
    std::vector<std::string> messages;
    // Gathers nested messages into one flat list, parents first, because arrayOf walks a single
    // container.
    forEachMessage(file.messages, [&](auto& message) { messages.push_back(message.className); });
    std::string out;
    const auto messageList =
        arrayOf(out, "const PBDescriptor*", file.root + "_messages", messages, [](auto& name) { return "&" + name + "_descriptor"; });
    const auto extensionList = arrayOf(out, "const PBExtensionField*", file.root + "_extensions", file.extensions,
                                       [&](auto& extension) { return "&" + nameOfExtension(extension, file); });
    const auto importList =
        arrayOf(out, "const PBFile*", file.root + "_imports", file.imports, [](auto& import) { return "&" + fileTable(*import.file); });
    return out + fill("constinit const PBFile {0}File = {\"{0}\", {1}, {2}, {3}, {0}::extensionRegistry};\n", file.root, messageList,
                      extensionList, importList);
}

std::string sourceOf(const File& file) {
    std::string out = "// Generated from " + file.path + ". Changes belong there.\n#include \"" + file.path + ".h\"\n\n" +
                      foreignTables(file) + "\nnamespace " + spaceOf(file) + " {\n";
    forEachEnum(file, [&](auto& one) { out += tableOfEnum(one); });
    forEachMessage(file.messages, [&](auto& message) { out += tableOfMessage(message, file); });
    out += "\n";
    for (auto& extension : file.extensions) out += tableOfExtension(extension, file);
    out += tableOfFile(file);

    // A file with neither extensions nor imports answers null, so callers have to expect that.
    // Otherwise the registry is a static of the function: it is built from the file's table at the
    // first call, not at start-up.
    out += "\nconst PBExtensionRegistry* " + file.root + "::extensionRegistry() {\n";
    if (file.extensions.empty() && file.imports.empty())
        out += "    return nullptr;\n";
    else
        out += "    static const PBExtensionRegistry registry(" + file.root + "File);\n    return &registry;\n";
    return out + "}\n\n}  // namespace " + spaceOf(file) + "\n";
}

// The array in the generated function is static because the span it answers only points to it.
// files must not be empty, or the array would have no elements. The files may come from both
// namespaces, so fileTable qualifies each name.
std::string familySource(const std::string& family, const std::vector<const File*>& files) {
    Foreign tables;
    for (auto* file : files) tables.add(*file, "extern const PBFile " + file->root + "File");
    std::string out =
        "// Generated: the files of one family.\n#include \"message_runtime/descriptor.h\"\n\n" + tables.text() + "\nnamespace dulm {\n\n";
    out += "std::span<const PBFile* const> " + family + "_files();\n\nstd::span<const PBFile* const> " + family + "_files() {\n";
    out += "    static constexpr const PBFile* files[] = {\n";
    for (auto* file : files) out += "        &" + fileTable(*file) + ",\n";
    return out + "    };\n    return files;\n}\n\n}  // namespace dulm\n";
}

}  // namespace generator
