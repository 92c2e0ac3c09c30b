#pragma once
#include <litehtml/litehtml.h>

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/graphics/context.h"

namespace dulm {

/// Counts the engine's steps: it has no limits of its own, and some pages make it go over the same elements again and again.
struct PageWork {
    struct TooMuch {};
    size_t steps = 0, mostSteps = 0;
    bool isOn = false;
    bool hasRightToLeft = false;  // anywhere on the page
    std::optional<int> mirror;    // while a list marker is drawn that belongs on the right: the sum of the two sides' places
    void add(size_t more) {
        steps += more;
        if (isOn && steps > mostSteps) throw TooMuch();
    }
};

/// What the page engine makes a page of, with what a phone needs otherwise: elements lie in one column, have the colours that newer sheets
/// give them, and words stand in the order in which they are read.
std::shared_ptr<litehtml::element> makePageElement(const std::string& tag, const std::shared_ptr<litehtml::document>& document,
                                                   PageWork& work);

/// In place of a picture.
std::shared_ptr<litehtml::element> makePageWords(const std::string& words, const std::shared_ptr<litehtml::document>& document,
                                                 PageWork& work);

/// Room for a view that lies over the page. Tables may make it narrower, unless it is to stay whole.
std::shared_ptr<litehtml::element> makePageControl(const std::shared_ptr<litehtml::document>& document, CGSize size, bool isWhole);

/// Once all has its place: lets go what is no longer needed, three quarters of the memory, and finds out what need not be drawn.
void settlePage(litehtml::element& root);

/// On the page. One a line for what runs along with a text.
std::vector<CGRect> placesOnPage(litehtml::element& element);
CGRect rectFrom(const litehtml::position& place);

}  // namespace dulm
