#pragma once
#include <map>

#include "platform/graphics/font.h"

namespace dulm {

/// Measures by a table, so that numbers hold on every machine: a character is as wide as 0.6 of the font's size, a narrow
/// one (blank, "i", "l", ".") 0.3, and a line is 1.2 of it high. `Typesetter::use(make<FixedTypesetter>())`.
class FixedTypesetter : public Typesetter {
public:
    /// Any font there should be beside the system's.
    void add(std::string name, std::string family, unsigned traits = 0) { faces_[std::move(name)] = {std::move(family), traits}; }

    std::optional<Face> faceWithName(const std::string& name) override;
    std::optional<Face> faceInFamily(const std::string& family, unsigned traits) override;
    Result<void> registerFile(const std::string& path) override;  // gives the font its file's name
    Metrics metrics(const std::string&) override { return {1, -0.2, 0.7, 0.5}; }
    double width(std::string_view text, const UIFont& font) override;

private:
    std::map<std::string, std::pair<std::string, unsigned>> faces_{{"System", {systemFamily, 0}},
                                                                   {"System-Italic", {systemFamily, 1}},
                                                                   {"System-Bold", {systemFamily, 2}},
                                                                   {"System-BoldItalic", {systemFamily, 3}}};
};

}  // namespace dulm
