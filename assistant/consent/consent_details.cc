/*
 * Shows the pages behind the consent screen in a web view. The base class builds the view and its
 * title, then leaves the content to loadPage: the location terms are fetched from an address in
 * the flags, while the privacy text comes from the strings table and is wrapped in HTML.
 */
#include "assistant/consent/consent_details.h"

#include "foundation/config/flags.h"
#include "foundation/config/hosts.h"
#include "platform/text/strings_table.h"
#include "platform/ui/image_view.h"
#include "ui/framework/base/geometry.h"

namespace dulm {

void JEUVeyConsentDetailsViewController::loadView() {
    const auto page = make<UIWebView>(CGRect(0, 0, 100, 100));
    // The 100 by 100 frame is only a start; the mask lets the page grow with whatever holds it.
    page->autoresizingMask = UIViewAutoresizingFlexibleSize;
    page->setBackgroundColor(UIColor::whiteColor());
    setView(page);
    pageTitle_ = make<FUEWebPageTitle>(navigationItem(), page->webScrollView());
    // Comes last, so that the view and its title are in place when a subclass starts loading.
    loadPage(*page);
}

JEUVeyLocationTermsViewController::JEUVeyLocationTermsViewController(unsigned orientations)
    : JEUVeyConsentDetailsViewController(orientations) {
    setTitle(localizedStringForKey("LOCATION_TERMS_OF_SERVICE_TITLE", "Location Terms Of Service", "Vey"));
}

void JEUVeyLocationTermsViewController::loadPage(UIWebView& page) {
    page.loadRequest(make<NSMutableURLRequest>(NSURL::fromString(BXRFlags::flags().locationTermsOfServiceURL())));
}

JEUVeyPrivacyPolicyViewController::JEUVeyPrivacyPolicyViewController(unsigned orientations)
    : JEUVeyConsentDetailsViewController(orientations) {
    setTitle(localizedStringForKey("PRIVACY_POLICY_TITLE", "Learn More", "Vey"));
}

void JEUVeyPrivacyPolicyViewController::loadPage(UIWebView& page) {
    // Hides only image views directly inside the scroll view; the content's own view stays.
    for (const auto& shadow : page.scrollView()->subviews())
        if (dynamic_cast<UIImageView*>(shadow.get())) shadow->setHidden(true);
    constexpr const char* looks = "font-family:HelveticaNeue;font-size:10pt;color:#555;margin:18px;line-height:160%";
    const std::string text = localizedStringForKey("PRIVACY_POLICY_ULR", "", "Vey");
    // Relative links in the text are resolved against the search host given as the base.
    page.loadHTMLString(format("<html><body style=\"%@\">%@</body></html>", looks, text),
                        NSURL::fromString(hosts::https(hosts::search, "/")));
}

}  // namespace dulm
