/*
 * Builds a plain text mail by hand and sends it through the mail service for the current account.
 * plainTextMail checks the recipients and encodes headers and body, and sendEmailToRecipients
 * wraps the result for the service and sets a time limit. Whatever goes wrong on the way reaches
 * the caller as an error in the completion. The handler at the end is separate: it mirrors a
 * prompt to the watch and sends no mail.
 */
#include "phone_sources/mail.h"

#include "accounts/account.h"
#include "api_client/apis/services.h"
#include "foundation/logging/log.h"
#include "platform/base/encoding.h"
#include "platform/base/text.h"
#include "platform/system/bundle.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/data/path.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/ble_regression.h"
#include "watch_link/wearable_service.h"

namespace dulm {

// Base64 makes 4 characters of 3 bytes: 57 bytes give 76, and 42 give 56, to which the frame of an
// encoded word adds 12. Both are multiples of 3, so padding comes only at the end of the text or
// where a word was cut shorter.
constexpr size_t bytesOfBodyLine = 57, bytesOfEncodedWord = 42;  // encoded, they stay within the 76 characters of a line
constexpr const char* mailAPIVersion = "v1beta1_Hd7wLmZ2";       // the one that lets this application in

static NSError mailError(const std::string& why) { return NSError("BXEZirpoService", 0, {{NSError::localizedDescriptionKey, why}}); }

static bool hasOnlyPlainCharacters(std::string_view text, std::string_view butNot) {
    // Line breaks fail this test, so a text that passes can't begin a new header. Bytes from 0x80
    // up fail it too, whether char is signed or not.
    return std::all_of(text.begin(), text.end(), [&](char one) { return one >= ' ' && one < 0x7f && butNot.find(one) == butNot.npos; });
}

/// Names and subjects come from a server: whatever they hold, they stay one header's words.
static std::string headerWords(std::string_view text) {
    // "=" is among the exceptions so that a text that looks like an encoded word is encoded itself
    // and not decoded by the reader. An empty text passes and stays empty.
    if (text.size() <= bytesOfEncodedWord && hasOnlyPlainCharacters(text, "()<>[]:;@\\,.\"=")) return std::string(text);
    std::vector<std::string> words;
    while (!text.empty()) {
        // If a two-byte character lies at bytes 41 and 42, the cut moves from 42 back to 41 and
        // the character opens the next word. Length never falls below 1, so even malformed text
        // comes to an end.
        size_t length = std::min(text.size(), bytesOfEncodedWord);
        while (length > 1 && length < text.size() && (text[length] & 0xc0) == 0x80) --length;  // not inside a character
        words.push_back("=?UTF-8?B?" + base64FromBytes(text.substr(0, length)) + "?=");
        text.remove_prefix(length);
    }
    return join(words, "\r\n ");
}

static Result<std::string> plainTextMail(const std::vector<Dictionary>& recipients, const std::string& subject, const std::string& text) {
    if (recipients.empty()) return mailError("The mail has no recipient.");
    std::vector<std::string> mailboxes;
    for (const Value recipient : recipients) {
        const std::string address = recipient["email"].string();
        // Commas, brackets and spaces are refused, since they could turn one recipient into
        // several. One bad address stops the whole mail.
        if (address.empty() || !hasOnlyPlainCharacters(address, " ()<>:;\\,\"")) return mailError("A recipient has no valid address.");
        // Without a name, trim removes the space before the bracket.
        mailboxes.push_back(trim(headerWords(recipient["name"].string()) + " <" + address + ">"));
    }
    std::string mail = format("To: %@\r\nSubject: %@\r\n", join(mailboxes, ",\r\n "), headerWords(subject));
    mail += "MIME-Version: 1.0\r\nContent-Type: text/plain; charset=UTF-8\r\nContent-Transfer-Encoding: base64\r\n\r\n";
    // A text of 130 bytes becomes lines of 57, 57 and 16 bytes. An empty text leaves the body
    // empty.
    for (size_t at = 0; at < text.size(); at += bytesOfBodyLine) mail += base64FromBytes(text.substr(at, bytesOfBodyLine)) + "\r\n";
    return mail;
}

Dictionary BXEZirpoService::dictionaryFromRecipientEmail(const std::string& email, const std::string& name) const {
    // This only logs; the mail is refused later, in plainTextMail.
    if (email.empty()) logError("A recipient of a mail has no address.");
    return {{"email", email}, {"name", name}};
}

void BXEZirpoService::sendEmailToRecipients(const std::vector<Dictionary>& recipients, const std::string& subject, const std::string& text,
                                            std::function<void(const NSError&)> completion) {
    if (!completion) completion = [](const NSError&) {};
    const auto account = JEUAccount::currentAccount();
    const auto raw = account ? plainTextMail(recipients, subject, text) : mailError("Nobody is signed in.");
    // Put on the queue and not called directly, so that the completion doesn't run before this
    // method has returned.
    if (!raw) return mainQueue()->async([completion, error = raw.error()] { completion(error); });

    const auto message = make<PWXZirpoMessage>();
    // A second encoding: the body is already base64 within the mail, and now the whole mail,
    // headers included, becomes web-safe base64.
    message->setRaw(base64FromBytes(*raw, Base64::webSafe));
    const auto query = PWXQueryZirpo::queryForUsersMessagesSendWithUploadParameters(std::nullopt);
    query->setUserId("me");
    query->setMessage(message);
    query->setAdditionalHTTPHeaders({{"X-Ios-Bundle-Identifier", NSBundle::mainBundle().bundleIdentifier}});
    const auto service = make<PWXServiceZirpo>();
    service->setApiVersion(mailAPIVersion);
    service->setAuthorizer(account->authorization());
    const auto ticket = service->executeQuery(query, [completion](const auto&, const auto& sent, const NSError& error) {
        // Read as (error || sent) ? error : mailError(...). With a sent message and no error, the
        // completion gets the empty error, which means success.
        completion(error || sent ? error : mailError("The service didn't confirm the mail."));
    });
    // The closure holds the ticket only weakly, so nothing happens if it is gone by then.
    // hasCalledCallback keeps the completion from running again after an answer.
    mainQueue()->after(timeForConfirmedAction, weakly(ticket.get(), [completion, ticket = ticket.get()] {
                           if (ticket->hasCalledCallback()) return;
                           ticket->cancelTicket();
                           completion(mailError("The service didn't answer in time."));
                       }));
}

void BXEZirpoHandler::showiOSUpdatePromptForBLERegressionOnWatch() {
    const auto& node = BXRWearableService::sharedInstance().node();
    if (!node) return;
    const auto path = make<BXRStreamPath>(node->nodeId(), "bridger", node->nodeId(), "com.quemba.ios.qv", 0, "update_phone");
    const auto bundle = make<BFZDataBundle>();
    bundle->fieldArray().add(BXRDataBundleUtil::buildStringFieldWithName("title", BXEiOS10BLERegression::localizedUpgradeIOSString()));
    bundle->fieldArray().add(BXRDataBundleUtil::buildStringFieldWithName("link", BXEiOS10BLERegression::helpPageURLString()));
    mirrorItem(path->stringValue(), *bundle);
}

}  // namespace dulm
