#pragma once
#include <string>

#include "platform/web/engine/document.h"

namespace dulm {

/// What the style sheets of one page may hold.
struct SheetRoom {
    size_t bytes = 2 << 20, selectors = 40'000;
    std::string_view take(std::string_view sheet);  // its beginning
};

inline constexpr const char* idAttribute = "dulm-id";  // by which an element of the page engine is known again

/// The page as it stands, for the page engine: without what never shows, and with its sheets as the engine understands them.
std::string htmlForEngine(const WebNode& root, SheetRoom& room);

/// Of a link that says nothing else, such as one made of a drawing or an icon; if need be, by where it leads.
std::string nameOfLink(const WebNode& link, bool alsoByAddress = true);

/// Letters that mean something only in a font of the page's own, such as its icons. Only the phone's fonts are used here.
bool isPrivate(std::string_view word);

}  // namespace dulm
