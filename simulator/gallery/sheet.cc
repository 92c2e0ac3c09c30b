/*
 * Collects views in rows on a scrolling paper and places them whenever the view is laid out.
 * Adding a view only appends it to the last row, and endRow() opens a new one, so the order of the
 * calls is the order on the page. rows_ must never be empty, since its last element is used
 * unchecked.
 */
#include "simulator/gallery/sheet.h"

#include "ui/kit/core/button.h"
#include "ui/kit/core/typography.h"

namespace dulm::gallery {

void Sheet::heading(const std::string& text) {
    endRow();
    addText(text, NRVTypography::titleFont(), NRVTypography::titleFontOpacity());
    endRow(gap / 2);
}

void Sheet::addText(const std::string& text, const UIFont& font, double opacity) {
    const auto label = make<UILabel>();
    label->setText(text);
    label->setFont(font);
    label->setTextColor(UIColor::colorWithWhite(0, opacity));
    add(label);
}

void Sheet::addButton(const std::string& title, std::function<void()> action) {
    const auto button = BWLButton::raisedButton();
    button->setTitle(title, UIControlStateNormal);
    button->setAccessibilityIdentifier(title);
    button->addTarget({this, std::move(action)}, UIControlEventTouchUpInside);
    add(button);
}

void Sheet::add(const std::shared_ptr<UIView>& view) {
    // A view that comes with a size keeps it; labels and buttons without one shrink to their
    // content.
    if (view->bounds().isEmpty()) view->sizeToFit();
    paper_->addSubview(view);
    rows_.back().views.push_back(view);
}

void Sheet::addFiller() {
    for (int line = 1; line <= 50; ++line) {
        endRow();
        addText(format("Line %d of something to scroll through", line), NRVTypography::subheadFont(), NRVTypography::subheadFontOpacity());
    }
}

void Sheet::endRow(double space) {
    // Ending an empty row does nothing, so headings and filler can call this freely without piling
    // up blank space.
    if (rows_.back().views.empty()) return;
    rows_.back().spaceBelow = space;
    rows_.emplace_back();
}

void Sheet::loadView() {
    paper_->setFrame(UIScreen::mainScreen().bounds());
    paper_->setBackgroundColor(UIColor::colorWithWhite(0.98));
    setView(paper_);
}

/// A row that is too long for the page goes on in the next line.
void Sheet::viewDidLayoutSubviews() {
    const double width = paper_->bounds().width;
    double y = margin;
    for (const Row& row : rows_) {
        double height = 0, x = margin;
        // The tallest view sets the height for every line the row wraps into.
        for (auto& view : row.views) height = std::max(height, view->bounds().height);
        for (auto& view : row.views) {
            const CGSize size = view->bounds().size();
            // On a page 320 wide with a margin of 10, a view of 100 at x = 220 would end at 320,
            // past 310, and moves down. The first test keeps a view that is wider than the page
            // from leaving an empty line above itself.
            if (x > margin && x + size.width > width - margin) {
                x = margin;
                y += height + row.spaceBelow;
            }
            // Centres lower views: one of 20 in a row of 44 starts 12 below its top.
            view->setFrame({{x, std::round(y + (height - size.height) / 2)}, size});
            x += size.width + gap;
        }
        y += height + row.spaceBelow;
    }
    paper_->setContentSize({width, y});
}

}  // namespace dulm::gallery
