/*
 * Keeps the prompts as one archive under a single key of the user defaults. There is no copy in
 * memory: each read unpacks the list anew, so changing a prompt that was handed out doesn't change
 * the stored one. Changes read the whole list, alter it and write it back through
 * storeNewPromptArray(), which keeps it sorted and short.
 */
#include "sign_in_approval/prompts/prompt_store.h"

#include <algorithm>

#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "sign_in_approval/date_provider.h"
#include "sign_in_approval/prompts/user_notification_service.h"

namespace dulm {

constexpr const char* storedPromptsKey = "VOBPrompts";
constexpr size_t mostStoredPrompts = 10;

void VOBPromptStore::didMake() {
    // Has to happen before the first read: the unarchiver finds classes by these names, and
    // prompts it can't restore count as no prompts at all.
    NSKeyedUnarchiver::setClass<VOBPrompt>({"VOBPrompt"});
    NSKeyedUnarchiver::setClass<VOBLocalNotification>({"VOBLocalNotification"});
    allowInArchives(VOBTxRequest::descriptorOfClass());
    for (const char* name : {UIApplicationWillEnterForegroundNotification, UIApplicationDidEnterBackgroundNotification})
        NSNotificationCenter::defaultCenter().addObserver(this, name, nullptr, [this](const NSNotification&) { clearExpiredPrompts(); });
}

VOBPrompts VOBPromptStore::sortedPrompts() const {
    const auto archive = NSUserDefaults::standardUserDefaults().dataForKey(storedPromptsKey);
    const Value root = archive ? NSKeyedUnarchiver::unarchivedObject(*archive).valueOr({}) : Value();
    const auto* stored = root.getIf<Array>();
    if (!stored) return {};
    VOBPrompts prompts;
    for (const Value& one : *stored) {
        prompts.push_back(one.object<VOBPrompt>());
        // One unreadable entry voids the whole list; the next addPrompts() then writes a list of
        // new prompts only.
        if (!prompts.back()) return {};
    }
    return prompts;
}

VOBPrompt::Ref VOBPromptStore::mostRecentPrompt() const {
    const auto prompts = sortedPrompts();
    return prompts.empty() ? nullptr : prompts.front();
}

void VOBPromptStore::addPrompts(const VOBPrompts& prompts, bool hadAPNAlert) {
    if (prompts.empty()) return;
    VOBPrompts all = sortedPrompts();
    for (const auto& prompt : prompts) {
        // `all` grows within the loop, so a prompt that comes twice in one batch is also added and
        // announced once.
        if (std::any_of(all.begin(), all.end(), [&](const auto& known) { return known->isEqual(*prompt); })) continue;
        if (!hadAPNAlert) VOBUserNotificationService::postNotificationForPrompt(*prompt);
        all.push_back(prompt);
    }
    storeNewPromptArray(std::move(all));
}

bool VOBPromptStore::removePrompt(VOBPrompt& prompt) {
    // The caller's object and the stored copy each have their own `notification`, so both are
    // cleared, the stored one in removePromptsIf().
    VOBUserNotificationService::removeNotificationForPrompt(prompt);
    return removePromptsIf([&](const VOBPrompt& stored) { return stored.isEqual(prompt); });
}

void VOBPromptStore::clearExpiredPrompts() {
    removePromptsIf([now = VOBDateProvider::currentDate()](const VOBPrompt& stored) { return !(stored.expiryDate > now); });
}

void VOBPromptStore::clearPromptsOfUser(const std::string& userID) {
    removePromptsIf([&](const VOBPrompt& stored) { return stored.userID == userID; });
}

void VOBPromptStore::clearAllPrompts() {
    if (!removePromptsIf([](const VOBPrompt&) { return true; })) storeNewPromptArray({});  // also what can't be read
}

bool VOBPromptStore::removePromptsIf(const std::function<bool(const VOBPrompt&)>& leaves) {
    const VOBPrompts stored = sortedPrompts();
    VOBPrompts staying;
    for (const auto& prompt : stored) {
        if (leaves(*prompt))
            VOBUserNotificationService::removeNotificationForPrompt(*prompt);
        else
            staying.push_back(prompt);
    }
    // Nothing left, so nothing is written. clearAllPrompts() relies on this false to notice a list
    // that is empty or unreadable.
    if (staying.size() == stored.size()) return false;
    storeNewPromptArray(std::move(staying));
    return true;
}

void VOBPromptStore::storeNewPromptArray(VOBPrompts prompts) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    if (prompts.empty()) return defaults.removeObject(storedPromptsKey);
    // Prompts created in the same millisecond keep their order, so stored ones stay ahead of those
    // just added.
    std::stable_sort(prompts.begin(), prompts.end(), [](const auto& a, const auto& b) {
        return a->request()->txCreationTimeMillis() > b->request()->txCreationTimeMillis();
    });
    // Cuts from the old end: of 12 prompts the two oldest go, with their banners.
    for (; prompts.size() > mostStoredPrompts; prompts.pop_back()) VOBUserNotificationService::removeNotificationForPrompt(*prompts.back());
    if (const auto archive = NSKeyedArchiver::archivedData(Array(prompts.begin(), prompts.end())))
        defaults.setObject(*archive, storedPromptsKey);
}

}  // namespace dulm
