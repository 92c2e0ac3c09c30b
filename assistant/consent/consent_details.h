/*
 * Shows a web page in a controller whose allowed orientations are fixed when it is made. The base
 * class overrides loadView and leaves the choice of page to loadPage, which both subclasses
 * override. The consent screen passes its own orientations in.
 */
#pragma once
#include "platform/ui/view_controller.h"
#include "platform/web/ui_web_view.h"
#include "ui/kit/web/page_title.h"

namespace dulm {

/// The pages behind the links of the assistant's consent. Main thread.
class JEUVeyConsentDetailsViewController : public UIViewController {
public:
    explicit JEUVeyConsentDetailsViewController(unsigned orientations) : orientations_(orientations) {}
    unsigned supportedInterfaceOrientations() const override { return orientations_; }
    void loadView() override;

protected:
    virtual void loadPage(UIWebView& page) = 0;

private:
    // Taken by value at construction, so a later change of the maker's orientations doesn't reach
    // a page already open.
    const unsigned orientations_;
    std::shared_ptr<FUEWebPageTitle> pageTitle_;
};

class JEUVeyLocationTermsViewController : public JEUVeyConsentDetailsViewController {
public:
    explicit JEUVeyLocationTermsViewController(unsigned orientations);

protected:
    void loadPage(UIWebView& page) override;
};

class JEUVeyPrivacyPolicyViewController : public JEUVeyConsentDetailsViewController {
public:
    explicit JEUVeyPrivacyPolicyViewController(unsigned orientations);

protected:
    void loadPage(UIWebView& page) override;
};

}  // namespace dulm
