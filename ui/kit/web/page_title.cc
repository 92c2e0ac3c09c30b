/*
 * Shows the title of a navigation item with the host of the page in sight below it. Both sources
 * are watched, and a change in either runs update(), which rewrites the two texts and puts this
 * view into the item or takes it out as a host appears or goes. The item and the page are held
 * weakly, and once either is gone update() changes nothing.
 */
#include "ui/kit/web/page_title.h"

#include "net/url/qurl.h"
#include "ui/kit/core/typography.h"

namespace dulm {

void FUEWebPageTitle::didMake() {
    UIView::didMake();
    title_->setFont(FUETypography::fenlixRegularWithSize(20));
    title_->setAccessibilityTraits(title_->accessibilityTraits() | UIAccessibilityTraitHeader);
    host_->setFont(FUETypography::fenlixRegularWithSize(13));
    host_->setLineBreakMode(NSLineBreakByTruncatingHead);  // who owns it stands at its end
    for (const auto& label : {title_, host_}) addSubview(label);
    const auto changed = [this](auto&, auto&) { update(); };
    if (const auto item = item_.lock()) item->title.watch(this, changed);
    if (const auto page = page_.lock()) page->pageInSight.watch(this, changed);
    update();
}

void FUEWebPageTitle::update() {
    const auto item = item_.lock();
    const auto page = page_.lock();
    if (!item || !page) return;
    title_->setText(item->title);
    // As the network knows it: letters that look like others are written out.
    host_->setText(std::string(net::QURL::FromText(page->pageInSight.get().absoluteString()).Part(net::kHost)));
    setNeedsLayout();
    const bool isShown = !host_->text().empty();
    // The item is touched only when the host comes or goes, not at each change of text.
    if (std::exchange(isShown_, isShown) != isShown) item->titleView = isShown ? strong(this) : nullptr;
}

void FUEWebPageTitle::tintColorDidChange() {
    for (const auto& label : {title_, host_}) label->setTextColor(tintColor());
}

void FUEWebPageTitle::layoutSubviews() {
    // An empty title takes no room, so a host line of 16 in a header 44 high is centred alone, at
    // 14.
    const double titleHeight = title_->text().empty() ? 0 : std::ceil(title_->font().lineHeight());
    const double hostHeight = std::ceil(host_->font().lineHeight()), top = std::round((bounds().height - titleHeight - hostHeight) / 2);
    title_->setFrame({0, top, bounds().width, titleHeight});
    host_->setFrame({0, top + titleHeight, bounds().width, hostHeight});
}

}  // namespace dulm
