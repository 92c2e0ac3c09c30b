/*
 * Reads the text of a table into classes with their fields and factories. readTable goes line by
 * line, cuts off comments and hands the rest to readLine, which tells by indentation and content
 * what a line is and adds members to the class read last. Mistakes are thrown where they are
 * found, and readTable puts the line number in front.
 */
#include "api_client/generator/table.h"

#include <iterator>
#include <sstream>
#include <stdexcept>

namespace dulm::api_generator {

// The pointer goes into classes, so it holds only until that vector changes.
const Class* Table::find(const std::string& name) const {
    for (auto& one : classes)
        if (one.name == name) return &one;
    return nullptr;
}

// A class's own field hides an inherited one. The climb ends at the first parent that isn't in the
// table.
const Field* Table::field(const Class& owner, const std::string& property) const {
    for (auto& one : owner.fields)
        if (one.property == property) return &one;
    const Class* parent = find(owner.parent);
    return parent ? field(*parent, property) : nullptr;
}

static std::vector<std::string> wordsOf(const std::string& text) {
    std::istringstream words(text);
    return {std::istream_iterator<std::string>(words), {}};
}

// The colon has to be a word of its own: "Event : Base kind=event" is read, "Event: Base" is
// refused.
static Class readClass(const std::vector<std::string>& words) {
    if (words.size() < 3 || words[1] != ":") throw std::runtime_error("expected \"Class : Parent\"");
    Class one{.name = words[0], .parent = words[2]};
    for (size_t i = 3; i < words.size(); ++i) {
        if (words[i].starts_with("kind="))
            one.kind = words[i].substr(5);
        else if (words[i].starts_with("items="))
            one.itemsKey = words[i].substr(6);
        else if (words[i] == "ignoresKind")
            one.ignoresKind = true;
        else
            throw std::runtime_error("unknown option " + words[i]);
    }
    return one;
}

static Field readField(const std::vector<std::string>& words) {
    if (words.size() < 2 || words.size() > 3) throw std::runtime_error("expected \"property type\", and the key where it differs");
    const std::string& type = words[1];
    // For "[string]", eight characters long, substr(1, 6) leaves "string".
    const bool isArray = type.starts_with('[') && type.ends_with(']');
    return {words[0], words.size() == 3 ? words[2] : words[0], isArray ? type.substr(1, type.size() - 2) : type, isArray};
}

static Factory readFactory(std::string line, bool isREST) {
    const size_t closing = line.find(')');
    const auto rest = wordsOf(closing == std::string::npos ? "" : line.substr(closing + 1));
    // Without a closing parenthesis rest is empty and is refused here, before resize could be
    // given npos.
    if (rest.size() != (isREST ? 4 : 2)) throw std::runtime_error("expected \"factory(arguments) method Result\"; REST adds \"VERB path\"");
    line.resize(closing);
    std::replace_if(
        line.begin(), line.end(), [](char c) { return c == '(' || c == ','; }, ' ');
    const auto signature = wordsOf(line);
    // With the parenthesis and commas blanked, "get(id, day" has split into the name and two
    // arguments. at(0) throws where there is no name, and readTable reports that like other
    // mistakes.
    Factory factory{signature.at(0), {signature.begin() + 1, signature.end()}, rest[0], rest[1] == "-" ? "" : rest[1]};
    if (isREST) {
        factory.httpMethod = rest[2];
        factory.path = rest[3];
    }
    return factory;
}

static void readLine(const std::string& line, Table& table) {
    const auto words = wordsOf(line);
    if (words.empty()) return;
    // A REST table has to say so before its first factory, as readFactory expects more words
    // there; without this line a table is JSON-RPC.
    if (words == wordsOf("client jsonrpc") || words == wordsOf("client rest")) {
        if (line.starts_with(' ')) throw std::runtime_error("the client is named at the start of a line");
        table.isREST = words[1] == "rest";
    } else if (!line.starts_with(' ')) {
        table.classes.push_back(readClass(words));
    } else if (table.classes.empty()) {
        throw std::runtime_error("a member without a class");
    } else if (line.find('(') != std::string::npos) {
        table.classes.back().factories.push_back(readFactory(line, table.isREST));
    } else if (words[0] == "*") {
        // Replaces an earlier one, which keeps additional at one entry.
        table.classes.back().additional = {readField(words)};
    } else {
        table.classes.back().fields.push_back(readField(words));
    }
}

Table readTable(const std::string& path, std::istream& lines) {
    Table table{.path = path};
    int number = 1;
    for (std::string line; std::getline(lines, line); ++number) {
        try {
            // Without a comment find gives npos, and substr takes the whole line. Two slashes cut
            // the line off wherever they stand, even inside a path.
            readLine(line.substr(0, line.find("//")), table);
        } catch (const std::exception& mistake) { throw std::runtime_error("line " + std::to_string(number) + ": " + mistake.what()); }
    }
    return table;
}

}  // namespace dulm::api_generator
