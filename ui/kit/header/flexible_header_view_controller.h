#pragma once
#include "platform/ui/table/table_view_delegate.h"
#include "platform/ui/view_controller.h"
#include "ui/kit/header/flexible_header_view.h"

namespace dulm {

class NRVFlexibleHeaderViewController;

class NRVFlexibleHeaderViewLayoutDelegate {
public:
    virtual ~NRVFlexibleHeaderViewLayoutDelegate() = default;
    virtual void flexibleHeaderViewControllerFrameDidChange(NRVFlexibleHeaderViewController&, NRVFlexibleHeaderView&) = 0;
};

/// A flexible header as a child of a screen. It answers for the status bar, and can be the tracked scroll view's delegate, or be
/// handed that one's calls. Main thread.
class NRVFlexibleHeaderViewController : public UIViewController, public NRVFlexibleHeaderViewDelegate, public UITableViewDelegate {
public:
    const std::shared_ptr<NRVFlexibleHeaderView>& headerView() const { return headerView_; }  // its view
    std::weak_ptr<NRVFlexibleHeaderViewLayoutDelegate> layoutDelegate;

    void loadView() override { setView(headerView_); }
    void willMoveToParentViewController(UIViewController* parent) override;
    void didMoveToParentViewController(UIViewController* parent) override;
    void viewWillTransitionToSize(CGSize size, UIViewControllerTransitionCoordinator& coordinator) override;
    bool prefersStatusBarHidden() const override { return headerView_->prefersStatusBarHidden(); }
    UIStatusBarStyle preferredStatusBarStyle() const override;  // what can be read on the header's colour

    // Other scroll views than the tracked one don't count.
    void scrollViewDidScroll(UIScrollView& scrollView) override;
    void scrollViewWillEndDragging(UIScrollView& scrollView, CGPoint velocity, CGPoint& targetContentOffset) override;
    void scrollViewDidEndDragging(UIScrollView& scrollView, bool willDecelerate) override;
    void scrollViewDidEndDecelerating(UIScrollView& scrollView) override;

    void flexibleHeaderViewNeedsStatusBarAppearanceUpdate(NRVFlexibleHeaderView&) override { setNeedsStatusBarAppearanceUpdate(); }
    void flexibleHeaderViewFrameDidChange(NRVFlexibleHeaderView& header) override;

protected:
    void didMake() override;

private:
    bool tracks(const UIScrollView& scrollView) const { return headerView_->trackingScrollView().get() == &scrollView; }
    const std::shared_ptr<NRVFlexibleHeaderView> headerView_ = make<NRVFlexibleHeaderView>(UIScreen::mainScreen().bounds());
};

/// Any screen under a bare flexible header.
class NRVFlexibleHeaderContainerViewController : public UIViewController {
public:
    explicit NRVFlexibleHeaderContainerViewController(std::shared_ptr<UIViewController> content = nullptr) : content_(std::move(content)) {}
    const std::shared_ptr<NRVFlexibleHeaderViewController>& headerViewController() const { return headerViewController_; }
    const std::shared_ptr<UIViewController>& contentViewController() const { return content_; }
    void setContentViewController(std::shared_ptr<UIViewController> content);

    void viewDidLoad() override;
    bool prefersStatusBarHidden() const override { return headerViewController_->prefersStatusBarHidden(); }
    UIStatusBarStyle preferredStatusBarStyle() const override { return headerViewController_->preferredStatusBarStyle(); }

protected:
    void didMake() override;

private:
    const std::shared_ptr<NRVFlexibleHeaderViewController> headerViewController_ = make<NRVFlexibleHeaderViewController>();
    std::shared_ptr<UIViewController> content_;
};

// For the containers of a header.
void fue_showContentUnderHeader(UIViewController& content, UIViewController& container);  // of which it is a child by now
void fue_removeContent(UIViewController& content);

}  // namespace dulm
