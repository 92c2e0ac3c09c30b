/*
 * Brings up the application's dialogs one after another and answers each as a user would: an
 * alert, a question of the accounts, a sheet and a message with an action. Two of the answers
 * raise a shared counter, which shows that they came back to whoever asked. At the end the
 * application's own window must be in front again.
 */
#include "accounts/web/private_data_manager.h"
#include "foundation/categories/errors.h"
#include "simulator/tour/stops.h"
#include "ui/kit/dialogs/action_sheet_controller.h"
#include "ui/kit/dialogs/dialog_resources.h"
#include "ui/kit/dialogs/messages/hud_manager.h"
#include "ui/kit/dialogs/modal_window_controller.h"

namespace dulm::tour {

static Result<> seeAndTap(const std::string& text, const std::string& button) {
    const auto seen = see(text);
    return seen ? tap(button) : seen;
}

static void offerToUndo(Job undo) {
    const auto message = FUEHUDMessage::messageWithText("The card was removed");
    message->actions = {{"Undo", std::move(undo)}};
    FUEHUDManager::showMessage(message);
}

Seen dialogs() {
    using Prompt = JEUClearBrowsingDataPrompt;
    const auto window = UIScreen::mainScreen().keyWindow();
    // Shared by the jobs, which the dialogs keep and may hold longer than this function runs.
    const auto answers = std::make_shared<int>();
    const Job count = [answers] { ++*answers; };

    // Only has to be seen and dismissed; it has no job and adds nothing to the count.
    jeu_showAlert(
        NSError("Tour", 0, {{NSError::localizedDescriptionKey, "Only a drill"}, {NSError::localizedFailureReasonKey, "All is well."}}));
    if (const auto done = seeAndTap("Only a drill", "OK"); !done) return done.error();

    Prompt::promptToClearDataWithConfirmationString(Prompt::clearHistoryConfirmationString(), Prompt::clearHistoryButtonTitle(), count);
    if (const auto done = seeAndTap(Prompt::clearHistoryConfirmationString(), Prompt::clearHistoryButtonTitle()); !done)
        return done.error();

    const auto sheet = make<FUEActionSheetController>("This card");
    // Removing doesn't count by itself. It shows the message, and only the message's Undo runs the
    // job.
    sheet->addAction({.title = "Remove", .iconImage = dialogDeleteIconImage(), .handler = [count](auto&) { offerToUndo(count); }});
    sheet->present();
    if (const auto done = seeAndTap("This card", "Remove"); !done) return done.error();
    if (const auto done = seeAndTap("The card was removed", "Undo"); !done) return done.error();

    // One for the confirmed question and one for Undo, so 2 also means that neither job ran twice.
    if (!waitUntil([&] { return *answers == 2; })) return wentWrong("an answer didn't reach who had asked");
    // Both are needed: the main window is the key window again, and the modal controller has let
    // go of its own.
    if (!waitUntil([&] { return window->isKeyWindow() && !FUEModalWindowController::sharedController().window(); }))
        return wentWrong("the application's window didn't come back to the front");
    return std::string("acknowledged an error, confirmed a question of the accounts, chose from a sheet, undid that from a message");
}

}  // namespace dulm::tour
