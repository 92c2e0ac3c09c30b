#pragma once
#include "ui/framework/base/view.h"
#include "ui/kit/core/button.h"

namespace dulm {

// Containers that send touches elsewhere. Main thread.

/// Touches between its subviews go to what lies behind it.
class JEUTouchIgnoringView : public UIView {
public:
    using UIView::UIView;
    std::shared_ptr<UIView> hitTest(CGPoint point, const UIEvent* event) override;
};

class JEUTouchForwardingViewDelegate {
public:
    virtual ~JEUTouchForwardingViewDelegate() = default;
    virtual void touchesBegan(const UITouches&, const UIEvent&) {}
    virtual void touchesMoved(const UITouches&, const UIEvent&) {}
    virtual void touchesEnded(const UITouches&, const UIEvent&) {}
    virtual void touchesCancelled(const UITouches&, const UIEvent&) {}
};

/// The same, and touches that its subviews don't want go to its delegate.
class JEUTouchForwardingView : public JEUTouchIgnoringView {
public:
    using JEUTouchIgnoringView::JEUTouchIgnoringView;
    std::weak_ptr<JEUTouchForwardingViewDelegate> delegate;

    void touchesBegan(const UITouches& touches, const UIEvent& event) override { listener()->touchesBegan(touches, event); }
    void touchesMoved(const UITouches& touches, const UIEvent& event) override { listener()->touchesMoved(touches, event); }
    void touchesEnded(const UITouches& touches, const UIEvent& event) override { listener()->touchesEnded(touches, event); }
    void touchesCancelled(const UITouches& touches, const UIEvent& event) override { listener()->touchesCancelled(touches, event); }

private:
    std::shared_ptr<JEUTouchForwardingViewDelegate> listener() const {
        return orStandardAnswers<JEUTouchForwardingViewDelegate>(delegate.lock());
    }
};

/// Every touch inside it goes to its front-most visible subview.
class BXETouchForwardingView : public UIView {
public:
    using UIView::UIView;
    std::shared_ptr<UIView> hitTest(CGPoint point, const UIEvent* event) override;
};

/// Makes a small button as easy to hit as the wrapper is large.
class JEUBirreloButtonWrapper : public JEUView {
public:
    explicit JEUBirreloButtonWrapper(const CGRect& frame = {}) : JEUView(frame) { setClipsToBounds(true); }

    const std::shared_ptr<BWLButton>& button() const { return button_; }
    void setButton(std::shared_ptr<BWLButton> button);
    std::shared_ptr<UIView> hitTest(CGPoint point, const UIEvent* event) override;

private:
    std::shared_ptr<BWLButton> button_;
};

}  // namespace dulm
