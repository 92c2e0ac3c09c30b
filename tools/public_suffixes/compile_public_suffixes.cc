// Turns the public list of the suffixes under which domains are registered into tables for the program.
//
//     compile-public-suffixes public_suffix_list.dat > public_suffixes.cc
#include <unicode/uidna.h>

#include <cstdio>
#include <fstream>
#include <iostream>
#include <map>
#include <string>

enum Rule { kPlain = 0, kException = 1, kWildcard = 2, kPrivate = 4 };

static std::string ToASCII(const std::string& name) {
    UErrorCode error = U_ZERO_ERROR;
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    static const UIDNA* const names = uidna_openUTS46(UIDNA_CHECK_BIDI, &error);
    char ascii[512];
    const int32_t length = uidna_nameToASCII_UTF8(names, name.data(), int32_t(name.size()), ascii, sizeof ascii, &info, &error);
    if (U_FAILURE(error) || info.errors) {
        std::cerr << "Not a domain name in the list of public suffixes: " << name << "\n";
        std::exit(1);
    }
    return {ascii, size_t(length)};
}

int main(int count, char** arguments) {
    std::ifstream list(count == 2 ? arguments[1] : "");
    if (!list) {
        std::cerr << "usage: compile-public-suffixes LIST\n";
        return 1;
    }
    std::map<std::string, int> rules;
    int section = kPlain;
    for (std::string line; std::getline(list, line);) {
        if (line.find("===BEGIN PRIVATE DOMAINS===") != std::string::npos) section = kPrivate;
        std::string name = line.substr(0, line.find_first_of(" \t\r"));
        if (name.empty() || name.starts_with("//")) continue;
        int rule = section;
        if (name.starts_with("*.")) name.erase(0, 2), rule |= kWildcard;
        if (name.starts_with("!")) name.erase(0, 1), rule |= kException;
        // A wildcard holds for the name itself, too; so a name with both rules needs only one entry.
        int& entry = rules.emplace(ToASCII(name), rule).first->second;
        const int both_private = entry & rule & kPrivate;
        entry = ((entry | rule) & ~kPrivate) | both_private;
    }
    if (rules.size() < 1000) {
        std::cerr << arguments[1] << " holds only " << rules.size() << " suffixes\n";
        return 1;
    }

    std::cout << "#include \"net/base/registry_controlled_domains/public_suffixes.h\"\n\nnamespace net {\n\n";
    std::cout << "const size_t kPublicSuffixCount = " << rules.size() << ";\n\nconst char kPublicSuffixNames[] =\n";
    for (auto& [name, rule] : rules) std::cout << "    \"" << name << "\"\n";
    std::cout << "    ;\n\nconst PublicSuffix kPublicSuffixes[] = {\n";
    size_t begin = 0;
    for (auto& [name, rule] : rules) {
        std::cout << "    {" << begin << ", " << name.size() << ", " << rule << "},\n";
        begin += name.size();
    }
    std::cout << "};\n\n}  // namespace net\n";
}
