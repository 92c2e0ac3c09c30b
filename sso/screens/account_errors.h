#pragma once
#include "platform/url/doubtful_date.h"
#include "sso/error.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/messages/refused_wish.h"

namespace dulm {

/// For what an account list couldn't do: the title says what, the text says why.
inline FUEAlertView::Ref alertViewForError(const NSError& error, SSOStringID title) {
    const auto alert = FUEAlertView::errorDialog();
    alert->setTitle(ssoText(title));
    alert->setSubtitle(error.domain() == BVKSessionFetcherStatusDomain ? ssoText(SSOStringID::ErrorServer)
                       : error.domain() == NSURLErrorDomain            ? unlessDateIsWrong(ssoText(SSOStringID::ErrorNetworkError))
                       : error.domain() == kSSOKeychainErrorDomain     ? textOfRefusedWish(RefusedWish::IsLost)
                                                                       : error.localizedDescription());
    return alert;
}

}  // namespace dulm
