// What stands before some of the settings: an account, its agreement, a permission.

#include "accounts/account.h"
#include "app/screens/settings/entry.h"
#include "app/screens/settings/settings_screen.h"
#include "assistant/client/account_preferences.h"
#include "assistant/location/location_manager.h"
#include "foundation/config/user_preferences.h"
#include "foundation/config/vey_locale.h"
#include "platform/system/application.h"
#include "platform/text/strings_table.h"
#include "ui/framework/messages/confirmation_toast.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/dialog_resources.h"

namespace dulm {

// iOS opens an app's own settings at this address from version 8 on, so the dialog for older
// systems describes the way there in words.
constexpr const char* phonesOwnSettings = "app-settings:";

static std::string veyText(const char* key, const char* text) { return localizedStringForKey(key, text, "Vey"); }

// The toast is made when the job runs, not here: as the completion of a dismissal it appears once
// the settings are gone. The job owns its text.
static Job toast(std::string text) {
    return [text = std::move(text)] { make<JEUConfirmationToastController>()->startDisplayWithText(text); };
}

// True lets handleTapOnPref() go on to the entry's screen. With false the row is just deselected,
// for the gate has dealt with the tap itself. Entries other than these two have no gate.
bool JEUSettingsViewController::shouldDrillDownIntoPref(const Dictionary& entry) {
    const auto id = idOfEntry(entry);
    if (id == kJEUPrefQuembaVeyEnabled) return mayOpenAssistant();
    if (id == kJEUPrefReminders) return mayOpenReminders();
    return true;
}

/// Who has agreed can always take that back.
bool JEUSettingsViewController::mayOpenAssistant() {
    const auto account = JEUAccount::currentAccount();
    if (account && account->isOptedInToVey()) {
        // Another device may have changed them.
        if (const auto preferences = JEUVeyAccountPreferences::ofAccount(account)) preferences->fetchSettings();
        return true;
    }
    // Comes after the check for agreement, so the country stops newcomers but not those who have
    // already agreed.
    if (!bxe_isVeySupported(NSLocale::currentLocale())) {
        if (const auto presenter = presentingViewController())
            presenter->dismissViewControllerAnimated(
                true, toast(veyText("COUNTRY_ERROR_TOAST_TEXT", "Quemba Vey isn’t yet available in this country")));
        return false;
    }
    if (account)
        presentConsentPopup();
    else
        authController().performAuthenticatedBlock(weakly(this, [this](const NSError&) {
            // Asks for the account anew, for there was none before and signing in may have failed.
            // With an agreement the settings close; without an account or agreement this list
            // comes back.
            const auto signedIn = JEUAccount::currentAccount();
            signedIn && signedIn->isOptedInToVey() ? hideSettings() : popBackToHere();
        }));
    // Consent and sign-in end later, so this tap doesn't open the page itself.
    return false;
}

/// Who has never agreed to the assistant is asked like everybody else: the page may have been opened by the phone's former user.
bool JEUSettingsViewController::mayAgreeBySwitch(const std::string& id) {
    const auto account = JEUAccount::currentAccount();
    // True for other settings, without an account, and for an account that agreed at some time.
    // switchRow() asks this just for switching on; switching off needs no consent.
    if (id != kJEUPrefQuembaVeyEnabled || !account || account->onceOptedInToVey()) return true;
    presentConsentPopup();
    return false;
}

void JEUSettingsViewController::presentConsentPopup() {
    const auto consent = make<JEUVeyConsentViewController>();
    consent->delegate = weak(this);
    consent->showOver(navigationController());
}

void JEUSettingsViewController::dismissConsentPopup(JEUVeyConsentViewController& screen) {
    // Cut off first, so that the closing screen reports nothing more to this one. The capture
    // keeps it alive until the animation has ended and it can leave its host.
    screen.delegate.reset();
    screen.animateDismissalWithCompletion([shown = strong(&screen)] { shown->removeFromHost(); });
}

static void explainWhyRemindersPause() {
    if (!SystemVersionAbove7()) {
        const auto error = FUEAlertView::errorDialog();
        error->setTitle(veyText("LOCATION_SERVICES_REMINDERS_UNAVAILABLE_ALERT_TITLE", "Reminders are unavailable"));
        error->setSubtitle(veyText("LOCATION_SERVICES_REMINDERS_UNAVAILABLE_ALERT_BODY",
                                   "Reminders use Location Services, which is off. To turn on, open the Settings app > Privacy > turn on "
                                   "Location Services for Quemba."));
        return error->show();
    }
    const auto dialog =
        FUEAlertView::confirmationDialogWithAction([] { UIApplication::sharedApplication().openURL(phonesOwnSettings); },
                                                   veyText("LOCATION_SERVICES_REMINDERS_UNAVAILABLE_IOS8_SETTINGS", "Go to Settings"),
                                                   "kJEUAutomationReminderSetAlertGoToSettingsButton", false);
    dialog->setTitle(veyText("LOCATION_SERVICES_REMINDERS_UNAVAILABLE_IOS8_TITLE", "Reminders paused"));
    dialog->titleLabel()->setTextColor(dialogErrorColor());
    dialog->setSubtitle(
        veyText("LOCATION_SERVICES_REMINDERS_UNAVAILABLE_IOS8_BODY",
                "Your reminders have been paused because of iOS 8 changes. To keep getting reminders, just let the app always "
                "update location"));
    dialog->shouldDismissOnBackgroundTap = true;
    // The button leads out of the app, and this closes the dialog before the user returns.
    dialog->setShouldDismissOnApplicationBackground(true);
    dialog->addTitleWithCancelAction(veyText("LOCATION_SERVICES_REMINDERS_UNAVAILABLE_IOS8_CANCEL", "Keep paused"));
    dialog->show();
}

bool JEUSettingsViewController::mayOpenReminders() {
    // An unsupported country is turned away without a word; a missing permission gets an
    // explanation.
    if (!bxe_isRemindersSupported(NSLocale::currentLocale())) return false;
    if (JEULocationManager::sharedLocationManager().isAlwaysOn()) return true;
    explainWhyRemindersPause();
    return false;
}

// The account

void JEUSettingsViewController::accountButtonTapped() {
    // The error isn't looked at, so success and failure end alike: the list returns and the row
    // loses its selection.
    const auto done = weakly(this, [this](const NSError&) {
        popBackToHere();
        deselectTappedRow();
    });
    if (JEUAccount::isSignedIn())
        authController().startSwitchAccountWithSource(JEUAccountSource::HomePage, done);
    else
        authController().performAuthenticatedBlock(done);
}

void JEUSettingsViewController::popBackToHere() {
    // Takes away whatever was pushed above this screen; without a navigation controller it does
    // nothing.
    if (const auto navigation = navigationController()) navigation->popToViewController(strong(this), true);
}

bool JEUSettingsViewController::shouldRequireSignIn() { return !JEUAccount::isSignedIn(); }

}  // namespace dulm
