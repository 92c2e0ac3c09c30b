#pragma once
#include "platform/ui/button.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/scroll_view.h"

namespace dulm {

class JEUVeyConsentViewController;

class JEUVeyConsentViewControllerDelegate {
public:
    virtual ~JEUVeyConsentViewControllerDelegate() = default;
    virtual void consentViewControllerDidOptIn(JEUVeyConsentViewController& screen) = 0;
    virtual void consentViewControllerDidCancel(JEUVeyConsentViewController& screen) = 0;
};

/// Asks whether the assistant may use the account's data, and keeps the answer in the current account. It never goes by itself: its
/// delegate takes it away. Main thread. There are two ways to show it:
///
///     consent->showOver(host);                          // as a child that lies over its host; later removeFromHost
///
///     consent->setModalPresentationStyle(UIModalPresentationCustom);                                        // or modally
///     consent->transitioningDelegate = weak(consent.get());
///     host->presentViewController(consent, true);
class JEUVeyConsentViewController : public UIViewController,
                                    public UINavigationControllerDelegate,
                                    public UIViewControllerTransitioningDelegate,
                                    public UIViewControllerAnimatedTransitioning {
public:
    std::weak_ptr<JEUVeyConsentViewControllerDelegate> delegate;
    unsigned presentedInterfaceOrientations = UIViewController::supportedInterfaceOrientations();

    void showOver(const std::shared_ptr<UIViewController>& host);
    void removeFromHost();
    void animateAppearanceWithCompletion(Job completion);
    void animateDismissalWithCompletion(Job completion);

    void loadView() override;
    void viewDidLayoutSubviews() override;
    unsigned supportedInterfaceOrientations() const override;
    bool accessibilityPerformEscape() override;  // counts as a no
    bool prefersStatusBarHidden() const override { return true; }
    bool hidesHeaderView() const { return true; }
    bool extendsToTopEdge() const { return true; }

    std::optional<unsigned> navigationControllerSupportedInterfaceOrientations(const UINavigationController&) override {
        return supportedInterfaceOrientations();
    }
    UITransitionAnimator animationControllerForPresentedController(UIViewController& presented, UIViewController& presenting,
                                                                   UIViewController& source) override;
    UITransitionAnimator animationControllerForDismissedController(UIViewController& dismissed) override;
    double transitionDuration(UIViewControllerContextTransitioning&) override;
    void animateTransition(const UITransitionContext& context) override;

private:
    void addTexts();
    void addButtons();
    void layOutContent();
    void presentControllerWithContext(const UITransitionContext& context, Job completion);
    void dismissControllerWithContext(const UITransitionContext& context, Job completion);
    void optIn();
    void cancel();
    void learnMore();
    void displayLocationTerms();
    void presentConsentDetailsController(const std::shared_ptr<UIViewController>& details);

    const std::shared_ptr<UIView> dimmingView_ = make<UIView>();
    const std::shared_ptr<UIView> cardView_ = make<UIView>(), contentView_ = make<UIView>(), textsView_ = make<UIView>();
    const std::shared_ptr<UIScrollView> scrollView_ = make<UIScrollView>();
    std::map<std::string, std::shared_ptr<UIView>> parts_;  // of the content, by their names in the layout
};

}  // namespace dulm
