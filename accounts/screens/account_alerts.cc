/*
 * Turns a Confirmation into an alert with an error icon, a destructive button and a cancel button.
 * The caller's action hangs on the destructive button alone; the cancel button gets an empty one.
 */
#include "accounts/screens/account_alerts.h"

#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/dialog_resources.h"

namespace dulm {

void JEUAccountAlerts::show(Confirmation confirmation) {
    const auto alert = FUEAlertView::dialog();
    alert->setIcon(dialogErrorImage());
    alert->setSubtitle(confirmation.subtitle);
    alert->addTitleWithDestructiveAction(confirmation.destructiveTitle, confirmation.destructiveAutomationIdentifier,
                                         std::move(confirmation.destructiveAction));
    alert->addTitleWithCancelAction(dialogCancelString(), confirmation.cancelAutomationIdentifier, {});
    alert->show();
}

}  // namespace dulm
