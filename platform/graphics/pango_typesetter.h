#pragma once
#include <map>
#include <memory>

#include "platform/dispatch/lock.h"
#include "platform/graphics/attributed_string.h"

typedef struct _cairo cairo_t;

namespace dulm {

/// The text-layout library with the machine's fonts. Any thread may ask.
class PangoTypesetter : public Typesetter {
public:
    PangoTypesetter();
    ~PangoTypesetter() override;

    std::optional<Face> faceWithName(const std::string& name) override;
    std::optional<Face> faceInFamily(const std::string& family, unsigned traits) override;
    Result<void> registerFile(const std::string& path) override;
    Metrics metrics(const std::string& faceName) override;
    double width(std::string_view text, const UIFont& font) override;
    bool hasGlyphs(std::string_view text, const std::string& faceName) override;
    /// Draws one line of text from the current point on, which is the left end of its baseline.
    void show(cairo_t* cairo, const NSAttributedString& line);

private:
    struct Library;
    Lock lock_;
    std::unique_ptr<Library> library_;
    std::map<std::string, Metrics> metrics_;
    std::map<std::pair<std::string, unsigned>, std::optional<Face>> faces_;  // by family and traits
};

}  // namespace dulm
