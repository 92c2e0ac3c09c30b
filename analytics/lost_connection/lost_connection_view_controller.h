#pragma once
#include "analytics/gateway/network_retry.h"
#include "ui/framework/base/view_controller.h"
#include "ui/kit/core/button.h"

namespace dulm {

class JEULostConnectionViewController;

class JEULostConnectionViewControllerDelegate {
public:
    virtual ~JEULostConnectionViewControllerDelegate() = default;
    virtual void retryLostConnection(JEULostConnectionViewController& panel) = 0;  // and takes the panel away when that works
};

/// The panel that a screen lays over what it couldn't load for want of a network. It asks for another try when the user taps its button,
/// and by itself: when the network is back, and every now and then, as it may be the server that was away. Main thread.
///
///     const auto panel = make<JEULostConnectionViewController>(JEULostConnectionViewController::SearchResults);
///     panel->delegate = weak(this);
///     panel->showConnectionErrorInView(*content, *this);  // each time that loading fails with an `isConnectionError`
///     panel->removeConnectionError();                     // each time that it works
class JEULostConnectionViewController : public JEUViewController {
public:
    enum Context : int64_t { SearchResults, WebPage };
    enum Style : int64_t { Light, Dark };
    explicit JEULostConnectionViewController(int64_t context) : context(context) {}

    const int64_t context;
    std::weak_ptr<JEULostConnectionViewControllerDelegate> delegate;
    bool connectionMonitoringEnabled = true;  // false: only the button asks
    Style style() const { return style_; }
    void setStyle(Style style);

    void showConnectionErrorInView(UIView& view, UIViewController& parentViewController);
    void removeConnectionError();
    void updateLabelText(UILabel& label) const;

    void loadView() override;
    void viewDidAppear(bool animated) override;
    unsigned supportedInterfaceOrientations() const override { return UIInterfaceOrientationMaskAll; }

private:
    bool isShown() { return isViewLoaded() && view()->superview() && view()->alpha() > 0; }
    void addLayout();
    void updateColors();
    void retryButtonAction();
    void retryWhileShown();
    void retry();

    JEUNetworkRetry retry_{JEUNetworkRetry::ofNoUseWithout};
    Style style_ = Light;
    const std::shared_ptr<UIImageView> alertImageView_ = make<UIImageView>();
    const std::shared_ptr<UILabel> label_ = make<UILabel>();
    const std::shared_ptr<BWLButton> retryButton_ = BWLButton::raisedButton(BWLColorGroup::whiteColors());
};

}  // namespace dulm
