/*
 * Turns the words of a request into the action that an answer offers, or into null.
 * offeredAction() compares the beginning of the words and passes on the rest, which becomes the
 * label of a reminder or the subject of a mail. The mail is the longer case: its values are in
 * arguments, and an intent refers to these by number.
 */
#include "simulator/services/offered_actions.h"

#include "messages/actions/action_brisken_common.proto.h"
#include "messages/actions/contact.proto.h"
#include "messages/actions/formatted_value.proto.h"
#include "messages/actions/modular_action.proto.h"
#include "simulator/services/search_service.h"

namespace dulm::services {

// Compared with exact case and with the space at the end, so "remind me to buy milk" leaves just
// "buy milk".
constexpr std::string_view asksForReminder = "remind me to ", asksForMail = "tell Ben ";

static std::shared_ptr<OBRActionV2> offeredReminder(const std::string& label) {
    const auto action = make<OBRActionV2>();
    const auto reminder = action->getExtension(OBRAddReminderAction::addReminderAction());
    reminder->setLabel(label);
    reminder->setConfirmationUrlPath(SearchService::confirmationPath);
    return action;
}

/// The phone's order to send a mail names its parts by the numbers of the action's arguments.
static std::shared_ptr<OBRActionV2> offeredMail(const std::string& subject) {
    const auto action = make<OBRActionV2>();
    const auto mail = action->getExtension(OBRModularAction::modularAction());
    const auto order = make<OBRExecutionInfo>();
    const auto intent = order->getExtension(OBRBriskenIntentExecutionInfo::briskenIntentInfo());
    intent->setAction("com.quemba.brisken.qv.action.AUTO_SEND");
    for (const std::string part : {"EMAIL", "SUBJECT", "TEXT"}) {
        const auto argument = make<OBRArgument>();
        // Counted before the argument is added, so EMAIL, SUBJECT and TEXT get 1, 2 and 3. The
        // parameter below repeats the number, and that alone ties the extra to its value.
        argument->setId_p(int32_t(mail->argumentArray().size() + 1));
        mail->argumentArray().add(argument);
        // The subject serves as the text as well. EMAIL gets a contact instead, after the loop.
        if (part != "EMAIL") argument->getExtension(OBRStringArgument::stringArgument())->setValue(subject);

        const auto parameter = make<OBRFormattedParameter>();
        parameter->setArgumentId(argument->id_p());
        const auto extra = make<OBRBriskenBundleKeyValue>();
        extra->setKey("brisken.intent.extra." + part);
        extra->value()->parameterArray().add(parameter);
        intent->extraArray().add(extra);
    }
    const auto address = make<OBRContactInformation_EmailAddress>();
    address->setValue("okafor@example.test");
    const auto ben = make<OBRContactInformation>();
    ben->setDisplayName("Ben Okafor");
    ben->emailAddressArray().add(address);
    // Relies on EMAIL being first in the loop; in another order the contact would land in the
    // wrong argument.
    mail->argumentArray()[0]->getExtension(OBRContactArgument::contactArgument())->value()->contactInformationArray().add(ben);

    const auto wish = make<OBRUserIntent>();
    wish->executeInfoArray().add(order);
    mail->userIntentArray().add(wish);
    return action;
}

std::shared_ptr<OBRActionV2> offeredAction(const std::string& words) {
    if (words.starts_with(asksForReminder)) return offeredReminder(words.substr(asksForReminder.size()));
    if (words.starts_with(asksForMail)) return offeredMail(words.substr(asksForMail.size()));
    return nullptr;
}

}  // namespace dulm::services
