/*
 * Loads message definition files together with their imports, resolves the type names in each,
 * checks it and lays out the storage of its messages. Definitions::load parses a file, loads its
 * imports depth first and then calls check, since a Scope follows the pointers to imported files.
 * Checker goes over one File in passes: class names, the Scope of visible types, fields and
 * extensions, then the gathering of nested extensions. Results go into the File itself, among them
 * raw pointers to messages and enums that Definitions owns, so they hold while it lives. The first
 * problem found is thrown as an Error.
 */
#include <algorithm>
#include <array>
#include <fstream>
#include <iterator>
#include <limits>
#include <map>
#include <set>

#include "message_runtime/generator/definition.h"

namespace generator {

// A word starts after anything that isn't a letter, or at a capital that doesn't follow another
// capital. A run of capitals is thus one word: "HTTPServer" gives "Httpserver", while "fooBar"
// keeps its B. The first character kept obeys the capital parameter alone.
std::string camelCase(const std::string& name, bool capital) {
    auto isUpper = [](char c) { return c >= 'A' && c <= 'Z'; };
    auto isLower = [](char c) { return c >= 'a' && c <= 'z'; };
    std::string result;
    char before = '_';
    for (char c : name) {
        if (c != '_') {
            const bool startsWord = !(isUpper(before) || isLower(before)) || (isUpper(c) && !isUpper(before));
            const bool upper = result.empty() ? capital : startsWord;
            result += upper && isLower(c) ? char(c - 32) : !upper && isUpper(c) ? char(c + 32) : c;
        }
        // Underscores are remembered too, though not copied; without that the "l" of "debug_line"
        // would seem to continue a word. It is the character as written, not as converted, that
        // decides about the next one.
        before = c;
    }
    return result;
}

namespace {

/// Words that a getter can't be called: the language's own, and what every object answers.
bool isReserved(const std::string& name) {
    static const std::set<std::string> words{
        "alignas",  "alignof",  "and",        "asm",         "auto",     "bool",      "break",    "case",     "catch",  "char",
        "class",    "concept",  "const",      "constexpr",   "continue", "decltype",  "default",  "delete",   "do",     "double",
        "else",     "enum",     "explicit",   "export",      "extern",   "false",     "float",    "for",      "friend", "goto",
        "if",       "inline",   "int",        "long",        "mutable",  "namespace", "new",      "noexcept", "not",    "nullptr",
        "operator", "or",       "private",    "protected",   "public",   "register",  "requires", "return",   "short",  "signed",
        "sizeof",   "static",   "struct",     "switch",      "template", "this",      "throw",    "true",     "try",    "typedef",
        "typeid",   "typename", "union",      "unsigned",    "using",    "virtual",   "void",     "volatile", "while",  "xor",
        "attach",   "copy",     "data",       "description", "hash",     "id",        "init",     "isEqual",  "isa",    "release",
        "retain",   "self",     "superclass", "zone"};
    return words.count(name);
}

// A JSON name given in the definition is taken as it stands, without the reserved-word suffix or
// "Array". Otherwise a field "id" becomes "id_p", and a repeated "stop_time" becomes
// "stopTimeArray", or plain "stopTime" if it is an extension.
std::string accessorOf(const Field& field, bool isExtension) {
    if (!field.jsonName.empty()) return field.jsonName;
    auto name = camelCase(field.name, false);
    if (isReserved(name)) name += "_p";
    return field.repeated() && !isExtension ? name + "Array" : name;
}

// At most one of the two is set; both null means that nothing was found.
struct Type {
    const Message* message = nullptr;
    const Enum* enumeration = nullptr;
};

/// Everything a file may name: its own types, those of its imports and of what these import publicly.
class Scope {
public:
    // Direct imports count whether public or not, but beyond them only public ones are followed.
    // Every import must already have its file pointer, as it is dereferenced here.
    explicit Scope(const File& file) {
        add(file);
        for (auto& import : file.imports) addWithPublicImports(*import.file);
    }

    /// From the innermost scope outwards.
    Type find(const std::string& name, std::string scope) const {
        // A leading dot marks a full name, which is looked up once and not tried in outer scopes.
        if (name[0] == '.') return at(name);
        for (;;) {
            // For "Inner" in ".pkg.Outer" this tries ".pkg.Outer.Inner", ".pkg.Inner" and then
            // ".Inner". The first hit wins, so an inner type hides an outer one of the same name.
            if (auto found = at(scope + "." + name); found.message || found.enumeration) return found;
            if (scope.empty()) return {};
            // A scope is either empty or begins with a dot, so there is a dot to cut at each time
            // and the loop ends at the empty scope. A scope without its leading dot would make
            // erase throw.
            scope.erase(scope.rfind('.'));
        }
    }

private:
    Type at(const std::string& full) const {
        auto found = types_.find(full);
        return found == types_.end() ? Type() : found->second;
    }
    void addWithPublicImports(const File& file) {
        add(file);
        for (auto& import : file.imports)
            if (import.isPublic) addWithPublicImports(*import.file);
    }
    void add(const File& file) {
        // Keys carry a leading dot even without a package, which lets find use names that start
        // with a dot as they are.
        const std::string package = file.package.empty() ? "" : "." + file.package;
        for (auto& message : file.messages) add(*message, package);
        for (auto& one : file.enums) types_[package + "." + one->name] = {nullptr, one.get()};
    }
    void add(const Message& message, const std::string& outer) {
        const std::string full = outer + "." + message.name;
        types_[full] = {&message, nullptr};
        for (auto& inner : message.messages) add(*inner, full);
        for (auto& one : message.enums) types_[full + "." + one->name] = {nullptr, one.get()};
    }
    std::map<std::string, Type> types_;
};

class Checker {
public:
    explicit Checker(File& file) : file_(file) {}

    void run() {
        if (file_.root.empty()) {
            // Without a slash, rfind gives npos, and adding 1 wraps to 0, so the whole path is the
            // stem. "lines/debug_line.def" yields "DebugLineRoot" behind the prefix.
            auto stem = file_.path.substr(file_.path.rfind('/') + 1);
            file_.root = file_.prefix + camelCase(stem.substr(0, stem.rfind('.')), true) + "Root";
        }
        // Names first, so that fields may refer to what stands further below.
        for (auto& message : file_.messages) name(*message, file_.prefix);
        for (auto& one : file_.enums) name(*one, file_.prefix);
        scope_ = std::make_unique<Scope>(file_);
        const std::string package = file_.package.empty() ? "" : "." + file_.package;
        for (auto& message : file_.messages) check(*message, package);
        // This has to run before collectExtensions, which appends nested extensions to the same
        // list; they would otherwise be checked again here, in the package's scope and with a null
        // message around them.
        for (auto& extension : file_.extensions) check(extension, package, nullptr);
        for (auto& message : file_.messages) collectExtensions(*message);
    }

private:
    // Messages and enums share one set of class names. Nesting is flattened with "_", so an
    // "Inner" inside "Outer" collides with a top-level "Outer_Inner".
    void claim(const Place& place, const std::string& className) {
        if (!classes_.insert(className).second) throw Error(place, "\"" + className + "\" is defined twice");
    }
    void name(Message& message, const std::string& before) {
        message.file = &file_;
        message.className = before + message.name;
        claim(message.place, message.className);
        for (auto& inner : message.messages) name(*inner, message.className + "_");
        for (auto& one : message.enums) name(*one, message.className + "_");
    }
    void name(Enum& one, const std::string& before) {
        one.file = &file_;
        one.className = before + one.name;
        claim(one.place, one.className);
        std::set<std::string> names;
        for (auto& value : one.values) {
            // Uniqueness is judged on the converted name: "FOO_BAR" and "foo_bar" both become
            // "FooBar", and the second is refused.
            value.shortName = camelCase(value.name, true);
            if (!names.insert(value.shortName).second)
                throw Error(value.place, "\"" + value.shortName + "\" is already a value of enum \"" + one.name + "\"");
        }
    }

    void check(Message& message, const std::string& outer) {
        const std::string scope = outer + "." + message.name;
        std::map<uint32_t, std::string> numbers;
        std::set<std::string> accessors;
        for (auto& field : message.fields) {
            resolve(field, scope);
            // A failed emplace leaves the earlier entry alone, so the message can name the field
            // that holds the number.
            if (!numbers.emplace(field.number, field.name).second)
                throw Error(field.place,
                            "field number " + std::to_string(field.number) + " already belongs to \"" + numbers[field.number] + "\"");
            // Accessors are compared rather than field names, so "stop_time" and "stopTime" can't
            // stand in one message.
            if (!accessors.insert(field.accessor).second)
                throw Error(field.place, "another field is already called \"" + field.accessor + "\"");
            for (auto& range : message.extensionRanges)
                if (field.number >= range.start && field.number < range.end)
                    throw Error(field.place, "field number " + std::to_string(field.number) + " is kept for extensions");
        }
        if (message.messageSet)  // its items' numbers go further than those of fields
            for (auto& range : message.extensionRanges)
                if (range.end == 1u << 29) range.end = INT32_MAX;
        if (message.messageSet && !message.fields.empty()) throw Error(message.fields[0].place, "expected no fields in a message set");
        // Sorting comes before layOut, which hands out offsets in the order of the list; within
        // one alignment they therefore follow the field numbers and not the order in the text.
        std::sort(message.fields.begin(), message.fields.end(), [](auto& a, auto& b) { return a.number < b.number; });
        std::sort(message.extensionRanges.begin(), message.extensionRanges.end(), [](auto& a, auto& b) { return a.start < b.start; });
        layOut(message);
        for (auto& inner : message.messages) check(*inner, scope);
        for (auto& extension : message.extensions) check(extension, scope, &message);
    }

    void check(Extension& extension, const std::string& scope, const Message* inside) {
        resolve(extension.field, scope, true);
        extension.scope = inside;
        // If the name leads to an enum, its message is null, and that is reported like a missing
        // one.
        extension.extendee = scope_->find(extension.extendeeName, scope).message;
        if (!extension.extendee) throw Error(extension.field.place, "there is no message \"" + extension.extendeeName + "\" to extend");
        auto& ranges = extension.extendee->extensionRanges;
        const auto number = extension.field.number;
        // Ranges exclude their end: with 100 to 200, number 199 passes and 200 doesn't. A message
        // without ranges can't be extended, as none_of is true for an empty list.
        if (std::none_of(ranges.begin(), ranges.end(), [&](auto& range) { return number >= range.start && number < range.end; }))
            throw Error(extension.field.place,
                        "\"" + extension.extendeeName + "\" keeps no number " + std::to_string(number) + " for extensions");
        if (extension.field.label == "required")
            throw Error(extension.field.place, "expected \"optional\" or \"repeated\" for an extension");
    }

    // Copies are appended, so this must follow the checks that fill in each extension's field,
    // extendee and scope. The outer message's extensions come before those of its inner ones.
    void collectExtensions(Message& message) {
        for (auto& extension : message.extensions) file_.extensions.push_back(extension);
        for (auto& inner : message.messages) collectExtensions(*inner);
    }

    void resolve(Field& field, const std::string& scope, bool isExtension = false) {
        static const std::map<std::string, std::string> scalars{
            {"double", "Double"},     {"float", "Float"},       {"int32", "Int32"},   {"int64", "Int64"},     {"uint32", "UInt32"},
            {"uint64", "UInt64"},     {"sint32", "SInt32"},     {"sint64", "SInt64"}, {"fixed32", "Fixed32"}, {"fixed64", "Fixed64"},
            {"sfixed32", "SFixed32"}, {"sfixed64", "SFixed64"}, {"bool", "Bool"},     {"string", "String"},   {"bytes", "Data"}};
        field.accessor = accessorOf(field, isExtension);
        // Scalars are looked up first, so a plain "int32" means the number even if a message has
        // that name.
        if (auto scalar = scalars.find(field.typeName); scalar != scalars.end()) {
            field.type = scalar->second;
        } else {
            const Type type = scope_->find(field.typeName, scope);
            field.message = type.message;
            field.enumeration = type.enumeration;
            if (!type.message && !type.enumeration)
                throw Error(field.place, "there is no type \"" + field.typeName + "\" here; is its file imported?");
            field.type = type.enumeration ? "Enum" : field.group ? "Group" : "Message";
        }
        // By now the type is the runtime's name, hence "Data" for bytes. Bools and enums pass as
        // numbers.
        if (field.packed && (!field.repeated() || field.message || field.type == "String" || field.type == "Data"))
            throw Error(field.place, "only a repeated field of numbers can be packed");
        if (field.standard) checkDefault(field);
    }

    void checkDefault(const Field& field) {
        auto& constant = *field.standard;
        // This always throws, so the checks below need no return after calling it.
        auto expected = [&](const std::string& what) {
            throw Error(constant.place, "expected " + what + " as the default of \"" + field.name + "\"");
        };
        if (field.repeated() || field.message)
            throw Error(constant.place, "a " + std::string(field.message ? "message" : "repeated field") + " has no default");
        if (field.type == "String" || field.type == "Data") {
            if (constant.kind != Constant::Text) expected("a text");
        } else if (field.type == "Bool") {
            if (constant.text != "true" && constant.text != "false") expected("true or false");
        } else if (field.type == "Enum") {
            auto& values = field.enumeration->values;
            // The default is compared with the value's name as written, not with its shortName.
            if (std::none_of(values.begin(), values.end(), [&](auto& value) { return value.name == constant.text; }))
                expected("a value of \"" + field.typeName + "\"");
        } else if (field.type == "Float" || field.type == "Double") {
            if (constant.kind == Constant::Text || (constant.kind == Constant::Name && constant.text != "inf" && constant.text != "nan"))
                expected("a number");
        } else {
            // Only integer types are left here. "UInt" and "Fixed" types are the unsigned ones;
            // "SInt" and "SFixed" begin with S and count as signed.
            const bool wide = field.type.ends_with("64"), isUnsigned = field.type[0] == 'U' || field.type[0] == 'F';
            const uint64_t most = isUnsigned ? (wide ? UINT64_MAX : UINT32_MAX) : wide ? INT64_MAX : INT32_MAX;
            // The integer is a magnitude, so a negative signed default may be one larger: for
            // int32, 2147483648 passes with a minus and fails without. Minus zero is accepted for
            // unsigned types. Leaving out the extra 1 for these also keeps UINT64_MAX from
            // wrapping to 0.
            if (constant.kind != Constant::Integer || (isUnsigned && constant.negative && constant.integer) ||
                constant.integer > most + (constant.negative && !isUnsigned))
                expected("a " + field.typeName);
        }
    }

    /// A bit for each field, then the values by width, so that nothing lies across its own boundary.
    void layOut(Message& message) {
        // The bits are rounded up to whole 32-bit words: 32 fields take 4 bytes, 33 take 8, and
        // none take 0.
        uint32_t end = uint32_t(message.fields.size() + 31) / 32 * 4;
        struct Width {
            uint32_t size, alignment;
        };
        // Repetition is tested first, so a repeated bool or string takes 16 bytes whatever its
        // element.
        auto widthOf = [](const Field& field) -> Width {
            if (field.repeated() || field.message) return {16, 8};               // a shared pointer
            if (field.type == "String" || field.type == "Data") return {32, 8};  // room for either
            if (field.type == "Bool") return {1, 1};
            if (field.type == "Double" || field.type.ends_with("64")) return {8, 8};
            return {4, 4};
        };
        // With a bool, an int64 and an int32, the bits end at 4, the bool lies at 4, the int32 at
        // 8 and the int64 at 16, which makes 24 bytes.
        for (uint32_t alignment : {1, 4, 8})
            for (auto& field : message.fields) {
                const Width width = widthOf(field);
                if (width.alignment != alignment) continue;
                end = (end + alignment - 1) / alignment * alignment;
                field.offset = end;
                end += width.size;
            }
        // The total is a multiple of 8, the largest alignment used.
        message.storageSize = (end + 7) / 8 * 8;
    }

    File& file_;
    std::unique_ptr<Scope> scope_;
    std::set<std::string> classes_;
};

}  // namespace

void check(File& file) { Checker(file).run(); }

const File& Definitions::load(const std::string& path, const Place& from) {
    // A file imported from several places is read once, and all of them share the same File.
    if (auto known = files_.find(path); known != files_.end()) return *known->second;
    const Place place = from.file.empty() ? Place{path, 1, 1} : from;
    // The list holds the files whose loading hasn't finished. If a imports b and b imports a, the
    // second request for a finds it here, which stops an endless recursion.
    if (std::find(loading_.begin(), loading_.end(), path) != loading_.end()) throw Error(place, "\"" + path + "\" imports itself");
    std::ifstream stream(root_ + "/" + path, std::ios::binary);
    if (!stream) throw Error(place, "there is no file \"" + path + "\"");
    const std::string text{std::istreambuf_iterator<char>(stream), {}};

    loading_.push_back(path);
    auto file = parse(path, text);
    // Each import is fully checked before the file that needs it, so its class names and extension
    // ranges are final by then.
    for (auto& import : file->imports) import.file = &load(import.path, import.place);
    check(*file);
    loading_.pop_back();
    // The file is stored only after its check succeeded. The map owns it through a pointer, so the
    // reference returned survives later insertions.
    return *(files_[path] = std::move(file));
}

}  // namespace generator
