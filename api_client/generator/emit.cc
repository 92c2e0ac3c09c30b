/*
 * Turns a parsed table into the text of a C++ header and its source. headerFor and sourceFor both
 * walk functionsOf, which lists a class's accessors and query factories with signatures and
 * bodies, so that declarations and definitions agree. typeOf maps the table's type names to C++
 * types and field types; cppType and fieldEntry build on it. The source also gets a static class
 * table for each class and a function that maps kinds to those tables. An unknown type ends the
 * work with an exception.
 */
#include <filesystem>
#include <sstream>
#include <stdexcept>

#include "api_client/generator/table.h"

namespace dulm::api_generator {

namespace {
struct Type {
    std::string element;  // in C++
    std::string fieldType;
    bool isOptional = false;  // as a single field; the others have an empty value of their own
};

struct Function {
    std::string result, name, parameters, body;
    bool isStatic = false, isConst = false;
};
}  // namespace

// Built-in names win over classes of the same name. A class may stand anywhere in the table; its
// shared_ptr can be null and so needs no optional.
static Type typeOf(const Table& table, const std::string& name) {
    const std::map<std::string, Type> builtIn = {
        {"string", {"std::string", "Text", true}},
        {"number", {"Number", "Number", true}},
        {"datetime", {table.isREST ? "PWXDDateTime" : "PWXDateTime", "DateTime", true}},
        {"bool", {"bool", "Boolean"}},
        {"int64", {"int64_t", "Number"}},
        {"uint64", {"uint64_t", "Number"}},
        {"float", {"float", "Number"}},
        {"double", {"double", "Number"}},
        {"any", {"Value", "Object"}},
    };
    if (builtIn.contains(name)) return builtIn.at(name);
    if (!table.find(name)) throw std::runtime_error("unknown type " + name);
    return {"std::shared_ptr<" + name + ">", "Object"};
}

// An array is never optional, as an empty vector serves for a missing one. So "string" becomes an
// optional std::string, "[string]" a vector of std::string and "bool" a plain bool.
static std::string cppType(const Table& table, const Field& field) {
    const Type type = typeOf(table, field.type);
    if (field.isArray) return "std::vector<" + type.element + ">";
    return type.isOptional ? "std::optional<" + type.element + ">" : type.element;
}

// Nothing is escaped, so the text must be free of quotes and backslashes.
static std::string literal(const std::string& text) { return '"' + text + '"'; }
static std::string setterOf(const std::string& property) {
    return "set" + std::string(1, char(std::toupper(property[0]))) + property.substr(1);
}
// stem() drops the folders and the last extension: api_client/apis/calendar.api gives
// calendarClassesByKind.
static std::string kindsFunction(const Table& table) { return std::filesystem::path(table.path).stem().string() + "ClassesByKind"; }

/// Makes the query, in the words of its client.
static std::string creation(const Table& table, const Class& owner, const Factory& factory) {
    if (!table.isREST) return "    auto query = queryWithMethodName<" + owner.name + ">(" + literal(factory.methodName) + ");\n";
    std::string pathNames;
    // Collects the variable names in the path, without a leading operator or a trailing star. In
    // "files/{+id}" the brace is at 6, the name starts at 8 and ends before 10, which gives "id".
    // A pair of braces yields one name.
    for (size_t at = 0; (at = factory.path.find('{', at)) != std::string::npos;) {
        const size_t first = factory.path.find_first_not_of("{+./;", at);
        at = factory.path.find_first_of("*}", first);
        // The last name gets a comma too, which C++ allows in a braced list.
        pathNames += literal(factory.path.substr(first, at - first)) + ", ";
    }
    const std::string arguments = literal(factory.path) + ", " + literal(factory.httpMethod) + ", {" + pathNames + "}";
    return "    auto query = queryWithPathURITemplate<" + owner.name + ">(" + arguments + ");\n" +  //
           "    query->setLoggingName(" + literal(factory.methodName) + ");\n";
}

// Makes a static function that creates a query, sets its arguments in the table's order and
// returns it. An argument calendarId that is a property of the query becomes a parameter of that
// name and a call of setCalendarId.
static Function factoryFunction(const Table& table, const Class& owner, const Factory& factory) {
    Function function{"std::shared_ptr<" + owner.name + ">", factory.name, "", creation(table, owner, factory), true};
    auto pass = [&](const std::string& type, const std::string& name, const std::string& setter) {
        function.parameters += (function.parameters.empty() ? "const " : ", const ") + type + "& " + name;
        function.body += "    query->" + setter + "(" + name + ");\n";
    };
    for (auto& argument : factory.arguments) {
        if (const Field* field = table.field(owner, argument)) {
            pass(cppType(table, *field), argument, setterOf(argument));
        } else if (argument == "uploadParameters") {
            pass(table.isREST ? "std::optional<PWXDUploadParameters>" : "std::optional<PWXUploadParameters>", argument, setterOf(argument));
        } else {
            // What is neither a property nor an upload is taken as the type of the request's body.
            // Its parameter is always named object, so a factory can have only one.
            pass(typeOf(table, argument).element, "object", "setBodyObject");
            // Goes in front of the text that creates the query, so that a null body makes the
            // factory return null before a query exists.
            function.body.insert(0, "    if (!object) return nullptr;\n");
        }
    }
    if (!factory.resultClass.empty()) function.body += "    query->setExpectedObjectClass(&" + factory.resultClass + "::classTable);\n";
    function.body += "    return query;\n";
    return function;
}

static std::vector<Function> functionsOf(const Table& table, const Class& owner) {
    std::vector<Function> functions;
    // The key is pasted as a C++ expression: a literal that brings its own quotes for a declared
    // field, or, with byName, the parameter called name.
    auto addAccessors = [&](const Field& field, const std::string& getter, const std::string& setter, const std::string& key, bool byName) {
        const std::string type = cppType(table, field);
        const std::string name = byName ? "std::string_view name" : "";
        functions.push_back({type, getter, name, "    return getField<" + type + ">(" + key + ");\n", false, true});
        functions.push_back(
            {"void", setter, "const " + type + "& value" + (byName ? ", " : "") + name, "    setField(" + key + ", value);\n"});
    };
    for (auto& field : owner.fields) addAccessors(field, field.property, setterOf(field.property), literal(field.key), false);
    for (auto& field : owner.additional) addAccessors(field, "additionalPropertyForName", "setAdditionalProperty", "name", true);
    for (auto& factory : owner.factories) functions.push_back(factoryFunction(table, owner, factory));
    return functions;
}

std::string headerFor(const Table& table) {
    std::ostringstream out;
    out << "// Generated from " << table.path << ".\n#pragma once\n";
    out << "#include \"api_client/" << (table.isREST ? "rest" : "jsonrpc") << "/query.h\"\n\nnamespace dulm {\n\n";
    for (auto& one : table.classes) out << "class " << one.name << ";\n";
    // Classes come in the table's order. A parent from the same table must stand before its
    // children there, as C++ derives only from complete classes; for the accessors' types the
    // declarations above are enough.
    for (auto& one : table.classes) {
        out << "\nclass " << one.name << " : public " << one.parent << " {\npublic:\n    static const APIClass classTable;\n";
        out << "    const APIClass& apiClass() const override { return classTable; }\n\n";
        for (auto& function : functionsOf(table, one)) {
            out << "    " << (function.isStatic ? "static " : "") << function.result << " " << function.name;
            out << "(" << function.parameters << ")" << (function.isConst ? " const" : "") << ";\n";
        }
        out << "};\n";
    }
    out << "\nClassesByName " << kindsFunction(table) << "();\n\n}  // namespace dulm\n";
    return out.str();
}

// The line "identifier string id" gives {"identifier", "id", FieldType::Text}. An array gets the
// entry of its elements; that it is an array shows only in the accessors' types.
static std::string fieldEntry(const Table& table, const Field& field) {
    const std::string objectClass = table.find(field.type) ? ", &" + field.type + "::classTable" : "";
    return "{" + literal(field.property) + ", " + literal(field.key) + ", FieldType::" + typeOf(table, field.type).fieldType + objectClass +
           "}";
}

static void writeClassTable(const Table& table, const Class& one, std::ostream& out) {
    // Left out for a class without fields, as C++ allows no empty array of deduced size.
    if (!one.fields.empty()) {
        out << "constexpr APIField fieldsOf" << one.name << "[] = {\n";
        for (auto& field : one.fields) out << "    " << fieldEntry(table, field) << ",\n";
        out << "};\n";
    }
    out << "constinit const APIClass " << one.name << "::classTable{\n";
    // Designators have to keep the order in which APIClass declares its members, so a new one must
    // go in at its place.
    out << "    .parent = &" << one.parent << "::classTable,\n    .makeEmpty = makeEmptyOf<" << one.name << ">,\n";
    if (!one.fields.empty()) out << "    .fields = fieldsOf" << one.name << ",\n";
    if (one.ignoresKind) out << "    .isKindValidForClassRegistry = false,\n";
    if (!one.itemsKey.empty()) out << "    .collectionItemsKey = " << literal(one.itemsKey) << ",\n";
    // Runs at most once, as readLine keeps a single entry; a designator can't be repeated.
    for (auto& field : one.additional) out << "    .additionalProperties = " << fieldEntry(table, field) << ",\n";
    out << "};\n\n";
}

std::string sourceFor(const Table& table) {
    std::ostringstream out;
    out << "// Generated from " << table.path << ".\n#include \"" << table.path << ".h\"\n\nnamespace dulm {\n\n";
    for (auto& one : table.classes) {
        writeClassTable(table, one, out);
        for (auto& function : functionsOf(table, one)) {
            out << function.result << " " << one.name << "::" << function.name << "(" << function.parameters << ")";
            out << (function.isConst ? " const" : "") << " {\n" << function.body << "}\n\n";
        }
    }
    out << "ClassesByName " << kindsFunction(table) << "() {\n    return {\n";
    for (auto& one : table.classes)
        if (!one.kind.empty()) out << "        {" << literal(one.kind) << ", &" << one.name << "::classTable},\n";
    out << "    };\n}\n\n}  // namespace dulm\n";
    return out.str();
}

}  // namespace dulm::api_generator
