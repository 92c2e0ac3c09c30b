#pragma once
#include "platform/url/url.h"
#include "ui/kit/dialogs/alert_view.h"

namespace dulm {

/// Posted just before the user is asked, with the link as "url".
inline constexpr const char* kJEUExternalURLLauncherWillPrompt = "kJEUExternalURLLauncherWillPrompt";

/// Asks the user whether a link may leave the application. One question at a time: a link that comes while it stands is dropped. Main
/// thread.
class JEUExternalURLPrompter : public NSObject, public FUEAlertViewDelegate {
public:
    static JEUExternalURLPrompter& sharedPrompter() { return shared<JEUExternalURLPrompter>(); }

    void promptForExternalURL(const NSURL& url);
    void alertViewDidDisappear(FUEAlertView&) override { isPromptOnScreen = false; }

    bool isPromptOnScreen = false;
    NSURL lastPromptedURL;
};

}  // namespace dulm
