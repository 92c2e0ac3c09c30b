#pragma once
#include <istream>
#include <string>
#include <vector>

/// The table of a web API as it was written (api_client/README.md has the form), and the C++ that is made of it.
namespace dulm::api_generator {

struct Field {
    std::string property, key;
    std::string type;  // of an array, its elements'
    bool isArray = false;
};

struct Factory {
    std::string name;
    std::vector<std::string> arguments;
    std::string methodName, resultClass;  // no result class: empty
    std::string httpMethod, path;         // REST only
};

struct Class {
    std::string name, parent, kind, itemsKey;
    bool ignoresKind = false;
    std::vector<Field> fields;
    std::vector<Field> additional;  // at most one: what stands under all other keys
    std::vector<Factory> factories;
};

struct Table {
    std::string path;  // from the root of the sources
    bool isREST = false;
    std::vector<Class> classes;

    const Class* find(const std::string& name) const;
    const Field* field(const Class& owner, const std::string& property) const;  // also an ancestor's
};

// All three throw std::runtime_error at a mistake in the table.
Table readTable(const std::string& path, std::istream& lines);
std::string headerFor(const Table& table);
std::string sourceFor(const Table& table);

}  // namespace dulm::api_generator
