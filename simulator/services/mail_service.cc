/*
 * Keeps a mailbox in memory and answers JSON-RPC calls on it. A call enters through call(), which
 * settles whose mail is meant and which message, then hands over to list(), send(), shown() or
 * relabel(). Messages from deliver() and send() both pass through store(), which numbers them by
 * the size of messages_; so none may be removed from there, or identifiers would repeat, and
 * trashing only changes labels. Headers, text and size are worked out from the raw mail at each
 * request.
 */
#include "simulator/services/mail_service.h"

#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "simulator/services/users.h"

namespace dulm::services {

constexpr size_t snippetLength = 100;
// Each stored mail must contain this, as deliver() writes it and send() insists on it. shown()
// adds its length to the place found: without it, npos + 4 would wrap round to 3 and the text
// would begin at the fourth byte.
constexpr std::string_view endOfMailHeader = "\r\n\r\n";
constexpr std::string_view mailLabels[] = {"INBOX", "UNREAD", "STARRED", "IMPORTANT", "SENT", "TRASH", "SPAM"};

// Anything but an array, null included, gives no texts, so a call may leave out "labelIds" or
// "addLabelIds".
static std::vector<std::string> textsIn(const Value& array) {
    std::vector<std::string> texts;
    if (const auto* all = array.getIf<Array>())
        for (const Value& one : *all) texts.push_back(one.string());
    return texts;
}

// Only the first colon divides a line: "Subject: Re: lunch" gives "Subject" and "Re: lunch". Lines
// that are not UTF-8 are left out, since the result goes into JSON.
static Array headersOfMail(const std::string& raw) {
    Array headers;
    for (const std::string& line : split(raw.substr(0, raw.find(endOfMailHeader)), "\r\n"))
        if (const size_t colon = line.find(':'); colon != std::string::npos && isValidUtf8(line))
            headers.push_back(Dictionary{{"name", line.substr(0, colon)}, {"value", trim(line.substr(colon + 1))}});
    return headers;
}

MailService::MailService(Services& all) : JSONRPCService(all, "mail", {hosts::content, "zirpo.", hosts::https(hosts::mail, "/")}) {
    deliver(sampleUser().email, "Ben Okafor <okafor@example.test>", "Notes from the stand-up", "We ship on Friday. Can you look at the list?");
    // Must come before the next deliver(), while back() is still the mail just stored. So the
    // sample user starts with one read and one unread message.
    messages_.back().labels.erase("UNREAD");
    deliver(sampleUser().email, "Mira Lindqvist <mira@example.test>", "Lunch today?",
            "The Green Fork at half past twelve. I have booked a table.");
}

std::string MailService::deliver(const std::string& email, const std::string& from, const std::string& subject, const std::string& text) {
    const std::string raw = format(
        "From: %@\r\nTo: %@\r\nSubject: %@\r\nMessage-ID: <%tu@example.test>\r\n"
        "Content-Type: text/plain; charset=UTF-8\r\n\r\n%@",
        from, email, subject, messages_.size() + 1, text);
    return store({.owner = email, .raw = raw, .labels = {"INBOX", "UNREAD"}}).identifier;
}

MailService::Message& MailService::store(Message message) {
    // Sixteen hexadecimal digits: the 26th message becomes 000000000000001a.
    message.identifier = format("%016tx", messages_.size() + 1);
    // A message without a thread begins its own, named after itself, so the identifier must be set
    // first.
    if (message.thread.empty()) message.thread = message.identifier;
    // The reference holds only until the next store(), which may move the whole vector.
    return messages_.emplace_back(std::move(message));
}

Result<Value> MailService::call(const std::string& email, const std::string& method, const Value& params) {
    const Value& user = params["userId"];
    if (!user.isNull() && user != "me" && user != email) return refusal(403, "forbidden", "Delegation denied");
    if (method == "users.messages.list") return list(email, params);
    if (method == "users.messages.send") return send(email, params["message"]);
    // Checked before the search for the message, so that a wrong method is not reported as a
    // missing message.
    if (method != "users.messages.get" && method != "users.messages.modify" && method != "users.messages.trash") return unknownMethod();

    // The owner is compared too: the ID of another user's message is answered as if it did not
    // exist.
    const auto message =
        std::find_if(messages_.begin(), messages_.end(), [&](auto& one) { return one.owner == email && params["id"] == one.identifier; });
    if (message == messages_.end()) return notFound();
    if (method == "users.messages.get") return shown(*message, params["format"].isNull() ? "full" : params["format"].string());
    if (method == "users.messages.trash") return relabel(*message, Array{"TRASH"}, Array{"INBOX"});
    return relabel(*message, params["addLabelIds"], params["removeLabelIds"]);
}

/// "q" knows labels, as "is:unread" or "in:inbox", and words of the message. Other terms with a ":" exclude nothing.
Result<Value> MailService::list(const std::string& email, const Value& params) const {
    // The query and the raw mail are both put in capitals, so case does not matter: "is:unread
    // lunch" asks for the label UNREAD and the word LUNCH, in headers or text. Texts from
    // "labelIds" are compared as they come.
    std::vector<std::string> labels = textsIn(params["labelIds"]), words;
    for (const std::string& term : split(uppercaseAscii(params["q"].string()), " ")) {
        if (term.starts_with("IS:") || term.starts_with("IN:")) labels.push_back(term.substr(3));
        if (term.find(':') == std::string::npos) words.push_back(term);
    }
    // Trash is either all that is listed or left out: the comparison below wants a message's TRASH
    // label to agree with the request.
    const bool wantsTrash = std::count(labels.begin(), labels.end(), "TRASH");
    Array found;
    // Backwards, because messages_ has the oldest first and the list begins with the newest.
    for (auto one = messages_.rbegin(); one != messages_.rend(); ++one) {
        const std::string text = uppercaseAscii(one->raw);
        const bool hasLabels = std::all_of(labels.begin(), labels.end(), [&](auto& label) { return one->labels.contains(label); });
        const bool hasWords = std::all_of(words.begin(), words.end(), [&](auto& word) { return text.find(word) != std::string::npos; });
        if (one->owner == email && hasLabels && hasWords && one->labels.contains("TRASH") == wantsTrash)
            found.push_back(Dictionary{{"id", one->identifier}, {"threadId", one->thread}});
    }
    const auto page = pageOf(found, "messages", params);
    if (!page) return page.error();
    return Value(*page);
}

Result<Value> MailService::shown(const Message& message, const std::string& form) {
    const std::string text = message.raw.substr(message.raw.find(endOfMailHeader) + endOfMailHeader.size());
    Dictionary json{{"id", message.identifier},
                    {"threadId", message.thread},
                    {"labelIds", Array(message.labels.begin(), message.labels.end())},
                    {"snippet", utf16Substring(text, 0, snippetLength)},
                    {"sizeEstimate", message.raw.size()}};
    const Dictionary body{{"size", text.size()}, {"data", base64FromBytes(text, Base64::webSafe)}};
    // "full" takes the mail apart, "raw" gives it whole, "minimal" adds nothing to the fields
    // above, and any other form is refused.
    if (form == "full")
        json["payload"] = Dictionary{{"mimeType", "text/plain"}, {"headers", headersOfMail(message.raw)}, {"body", body}};
    else if (form == "raw")
        json["raw"] = base64FromBytes(message.raw, Base64::webSafe);
    else if (form != "minimal")
        return invalid("format");
    return Value(json);
}

Result<Value> MailService::relabel(Message& message, const Value& added, const Value& removed) {
    // Both lists are checked before the first change, so a refused call leaves the message as it
    // was.
    for (const Value& labels : {added, removed})
        for (const std::string& label : textsIn(labels))
            if (!std::count(std::begin(mailLabels), std::end(mailLabels), label)) return invalid("label");
    for (const std::string& label : textsIn(added)) message.labels.insert(label);
    // Removing comes last: a label that is in both lists ends up absent.
    for (const std::string& label : textsIn(removed)) message.labels.erase(label);
    return shown(message, "minimal");
}

Result<Value> MailService::send(const std::string& email, const Value& message) {
    const std::string encoded = message["raw"].string();
    // "+" and "/" belong to the ordinary Base64 alphabet; the web-safe one has "-" and "_"
    // instead, so a text with either of the former is refused.
    const auto raw = encoded.find_first_of("+/") == std::string::npos ? bytesFromBase64(encoded, Base64::webSafe) : std::nullopt;
    if (!raw || raw->find(endOfMailHeader) == std::string::npos) return invalid("raw");
    const Array headers = headersOfMail(*raw);
    const auto to =
        std::find_if(headers.begin(), headers.end(), [](auto& one) { return equalIgnoringAsciiCase(one["name"].string(), "To"); });
    if (to == headers.end() || (*to)["value"] == "") return refusal(400, "invalidArgument", "Recipient address required");
    const std::string thread = message["threadId"].string();
    auto isInThread = [&](const Message& one) { return one.owner == email && one.thread == thread; };
    // A reply must name a thread in which this user already has a message. An empty thread passes,
    // and store() then opens a new one.
    if (!thread.empty() && std::none_of(messages_.begin(), messages_.end(), isInThread)) return notFound();
    say("a message was sent");
    return shown(store({.owner = email, .thread = thread, .raw = *raw, .labels = {"SENT"}}), "minimal");
}

int MailService::timesSent(const std::string& subject) const {
    return int(std::ranges::count_if(messages_, [&](const Message& one) {
        // The line breaks on both sides make it match a whole header line: "Lunch" does not count
        // a mail about "Lunch today?".
        return one.labels.contains("SENT") && one.raw.find("\r\nSubject: " + subject + "\r\n") != std::string::npos;
    }));
}

Value MailService::report() const {
    Dictionary labels;
    for (const Message& one : messages_) labels[one.identifier] = Array(one.labels.begin(), one.labels.end());
    return labels;
}

}  // namespace dulm::services
