#pragma once
#include "platform/ui/view.h"

namespace dulm {

/// Looks after one screen, or a part of one: makes its view when it is first needed, and is told when it comes and goes.
class UIViewController : public UIResponder {
public:
    ~UIViewController() override;

    /// Made on first use: `loadView` and then `viewDidLoad`.
    const std::shared_ptr<UIView>& view();
    void setView(std::shared_ptr<UIView> view);
    bool isViewLoaded() const { return view_ != nullptr; }
    virtual void loadView() { setView(make<UIView>()); }
    virtual void viewDidLoad() {}

    virtual void viewWillAppear(bool /*animated*/) {}
    virtual void viewDidAppear(bool /*animated*/) {}
    virtual void viewWillDisappear(bool /*animated*/) {}
    virtual void viewDidDisappear(bool /*animated*/) {}
    virtual void viewWillLayoutSubviews() {}
    virtual void viewDidLayoutSubviews() {}

    std::shared_ptr<UIResponder> nextResponder() const override;
    std::string title;

private:
    std::shared_ptr<UIView> view_;
};

}  // namespace dulm
