#pragma once
#include "platform/ui/label.h"
#include "platform/ui/navigation_item.h"
#include "platform/web/engine/web_scroll_view.h"

namespace dulm {

/// The title in the header of a screen with web pages, and below it the host of the page that shows: in a place and in letters of its own,
/// so that no page passes for another by its title. A text of the application may have none. The screen holds it. Main thread.
///
///     pageTitle_ = make<FUEWebPageTitle>(navigationItem(), webView->webScrollView());
class FUEWebPageTitle : public UIView {
public:
    FUEWebPageTitle(std::weak_ptr<UINavigationItem> item, std::weak_ptr<UIWebScrollView> page)
        : item_(std::move(item)), page_(std::move(page)) {}

    void layoutSubviews() override;
    void tintColorDidChange() override;  // which a header gives to its texts

protected:
    void didMake() override;

private:
    void update();
    const std::weak_ptr<UINavigationItem> item_;
    const std::weak_ptr<UIWebScrollView> page_;
    const std::shared_ptr<UILabel> title_ = make<UILabel>(), host_ = make<UILabel>();
    bool isShown_ = false;
};

}  // namespace dulm
