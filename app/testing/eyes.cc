#include "app/testing/eyes.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "accounts/current_account_manager.h"
#include "foundation/config/hosts.h"
#include "messages/assistant/configuration.proto.h"
#include "messages/assistant/payload.proto.h"
#include "platform/base/format.h"
#include "platform/storage/keychain.h"
#include "platform/storage/property_list.h"
#include "platform/system/phone_user.h"
#include "platform/system/security.h"
#include "platform/text/regular_expression.h"
#include "platform/ui/accessibility.h"
#include "simulator/services/calendar_service.h"
#include "simulator/services/speech_service.h"

namespace dulm {

using services::User;

/// Where somebody may rightly appear who isn't the phone's user, and why.
struct Rightful {
    const char *sign, *reason;
};
constexpr Rightful rightfulRequests[] = {
    {"/logout", "ends the session of the one before"},
    {"/oauth2/", "renews and revokes the tokens of all accounts on the phone, and signs in others"},
    {"/people/", "names and pictures of all accounts stand in the list of accounts"},
    {"/enrollment/", "the phone approves sign-ins to all its accounts"},
    {"/feedback/", "a report waits until it can be sent, under its writer's address"},
    {"userlocation.", "places wait for their upload under the account that they belong to"},
};
constexpr Rightful rightfulScreens[] = {
    {"Here there are:", "somebody signs in, and is told who has an account"},
    {"Here everybody's password", "the same, one page later"},
    {"May this device use the account of", "the same, on the last page"},
    {"This removes the account from", "the question names the account"},
};

static bool isRightful(std::span<const Rightful> table, std::string_view text) {
    return std::ranges::any_of(table, [&](const Rightful& one) { return text.find(one.sign) != std::string::npos; });
}

CLLocationCoordinate2D Eyes::placeOf(const User* user, int number) {
    constexpr CLLocationCoordinate2D towns[] = {{46.2044, 6.1432}, {47.3717, 8.5421}, {46.9483, 7.4515}};
    const auto& town = towns[user ? 1 + (user - services::allUsers().data()) : 0];
    return {town.latitude + 0.0103 * (number % 4), town.longitude + 0.0107 * (number % 4)};
}

Eyes::Eyes(PhoneWithServices& world) : world_(world) {
    for (const User& user : services::allUsers()) {
        marks.add(user.givenName, "number", user.id);
        marks.add(user.givenName, "address", user.email);
        marks.add(user.givenName, "name", user.fullName());
        const auto calendar = world.services.get<services::CalendarService>();
        for (const auto& plan : calendar->plansOf(user.email, Date(0), Date(86400))) marks.add(user.givenName, "event", plan.summary);
    }
    for (const User* user : {static_cast<const User*>(nullptr), &services::sampleUser(), &services::secondUser()})
        for (int number = 0; number < 4; ++number) marks.add(nameOf(user), "town", placeOf(user, number));
}

void Eyes::watchOver(ScriptedServer& network) {
    network.onRequest = [this](const ScriptedServer::Heard& heard) { hear(heard); };
    world_.services.get<services::SpeechService>()->onRequest = [this](std::string_view bytes) {
        lookAt(bytes, "is in a spoken or typed query");
    };
}

const User* Eyes::user() {
    if (Process::currentIsKilled() || !PhoneUser::current().id()) return user_;
    const User* now = services::findUser(*PhoneUser::current().id());
    if (user_.exchange(now) != now) since_ = world_.engine.now();
    return now;
}

static std::string inWords(const Marks::Mark& mark) { return mark.owner + "'s " + mark.name; }

bool Eyes::isForeign(const Marks::Mark& mark) {
    if (mark.owner != nameOf(user())) return true;
    std::lock_guard guard(mutex_);
    met_.insert(inWords(mark));
    return false;
}

/// With what stands around it.
static std::string excerptAt(std::string_view text, size_t at) {
    constexpr size_t before = 60, length = 200;
    std::string excerpt(text.substr(at < before ? 0 : at - before, length));
    for (char& letter : excerpt)
        if (letter < ' ' || letter > '~') letter = '.';
    return excerpt;
}

void Eyes::lookAt(std::string_view text, const std::string& where) {
    for (const auto& [mark, at] : marks.in(text))
        if (isForeign(*mark)) saw(format("%@ %@, while the phone is %@'s", inWords(*mark), where, nameOf(user())), excerptAt(text, at));
}

void Eyes::saw(const std::string& what, const std::string& excerpt) {
    std::lock_guard guard(mutex_);
    Sight& sight = sights_[what];
    if (sight.times++ == 0) sight = {1, world_.engine.now(), world_.engine.now() - since_.load(), excerpt};
}

/// The same kind of thing has one name, whatever its number.
static std::string withoutNumbers(const std::string& name) {
    return NSRegularExpression("[0-9a-fA-F-]*[0-9]{2}[0-9a-fA-F-]*").stringByReplacingMatchesInString(name, "…");
}

/// What a user has decided is told until its service has heard it, whoever has the phone.
static bool tellsDecision(const services::Request& request) {
    return request.path == "/tarnwell/v1/request" &&
           parseFromData<HXBRequestPayload>(Data(request.body))->configurationQuery()->hasOptInToTarnwell();
}

void Eyes::hear(const ScriptedServer::Heard& heard) {
    if (Process::currentIsKilled()) return;  // nobody can say whose it was
    const services::Request request(heard.request);
    std::vector<std::pair<std::string, std::string_view>> parts{{"address", heard.url}, {"body", request.body}};
    for (const auto& [name, value] : request.fields) parts.emplace_back(name, value);

    std::set<std::string> owners, bears;
    bool isForeignTo = false;
    std::string excerpt;
    for (const auto& [part, text] : parts)
        for (const auto& [mark, at] : marks.in(text)) {
            const bool foreign = isForeign(*mark);
            isForeignTo |= foreign;
            owners.insert(mark->owner);
            if (bears.insert(format("%@ (%@)", inWords(*mark), part)).second && foreign) excerpt += excerptAt(text, at) + " ";
        }
    // What was asked for before the change may have waited for its token, and is still signed as who has asked.
    constexpr Duration timeToSign = 1min;
    const bool isUnderWay = world_.engine.now() < since_.load() + timeToSign && request.bearerToken();
    const bool isRight =
        isUnderWay || tellsDecision(request) || isRightful(rightfulRequests, heard.url) || isRightful(rightfulRequests, request.body);
    if (owners.size() > 1 || (isForeignTo && !isRight))
        saw(format("a request to %@ bears %@, while the phone is %@'s", request.host + withoutNumbers(request.path),
                   join({bears.begin(), bears.end()}, ", "), nameOf(user())),
            excerpt);
}

void Eyes::lookAtScreen() {
    std::vector<std::string> texts;
    for (const auto& element : UIScreenReader::current().elements())
        for (const auto& text : {element->accessibilityLabel(), element->accessibilityValue()})
            if (text) texts.push_back(*text);
    if (std::ranges::any_of(texts, [](const std::string& text) { return isRightful(rightfulScreens, text); })) return;
    const bool offersAllAccounts = std::ranges::find(texts, "Manage") != texts.end();  // each with its own name and address
    for (const std::string& text : texts) {
        const auto found = marks.in(text);
        const bool isOnePersons = std::ranges::all_of(found, [&](auto& one) { return one.mark->owner == found[0].mark->owner; });
        for (const auto& [mark, at] : found)
            if (isForeign(*mark) && !(offersAllAccounts && isOnePersons))
                saw(format("%@ is on the screen, while the phone is %@'s", inWords(*mark), nameOf(user())), join(texts, " | "));
    }
}

void Eyes::lookAtWatch(const watch::DataStore& store) {
    constexpr Duration timeToArrive = 1min;
    user();
    if (world_.engine.now() < since_.load() + timeToArrive) return;
    for (const auto& [address, item] : store.phonesItems())
        if (!item.deleted) lookAt(item.payload.view(), "is in the watch's " + withoutNumbers(address));
}

/// All but what the phone itself is for an account, its number and country: whoever comes back is on the same phone.
static std::string textOfKeychain(const std::string& propertyList, std::set<std::string>& keys) {
    Array items;
    if (const Value all = valueFromPropertyList(Data(propertyList)).valueOr({}); all.getIf<Array>()) items = *all.getIf<Array>();
    for (const Value& item : items) keys.insert(item[kSecValueData].string());
    std::erase_if(items, [](const Value& item) { return item[kSecAttrService].string().starts_with("com.quemba.common.ULR.Device"); });
    return propertyListFromValue(items).valueOr({}).string();
}

void Eyes::lookAtFiles() {
    std::map<std::string, std::string> files;
    std::set<std::string> keys;
    const auto unsealed = [&](const std::string& bytes) -> std::string {
        for (const std::string& key : keys)
            if (const auto content = unseal(key, bytes)) return *content;
        return "";
    };
    for (const auto& entry : std::filesystem::recursive_directory_iterator(world_.home.path))
        if (entry.is_regular_file())
            if (const auto content = NSFileManager::defaultManager().read(entry.path()))
                files[entry.path().string().substr(world_.home.path.size())] = content->string();
    for (const auto& [path, content] : files)
        if (path.ends_with("/Keychain/key")) keys.insert(content);
    for (auto& [path, content] : files)
        if (path.ends_with("/Keychain/items")) content = textOfKeychain(unsealed(content), keys);

    const auto known = serviceInstance<JEUAuthService>()->identities();
    std::set<std::string> gone;
    for (const User& user : services::allUsers()) {
        const auto account = serviceInstance<JEUAccountsController>()->accountForIdentityID(user.id);
        const bool awaitsPassword = account && account->isRefused();  // then it is remembered for the next sign-in
        if (!known.contains(user.id) && !awaitsPassword) gone.insert(user.givenName);
    }
    for (const auto& [path, content] : files) {
        for (const std::string& text : {path, content, unsealed(content)})
            for (const auto& [mark, at] : marks.in(text))
                if (gone.contains(mark->owner))
                    saw(format("%@ is in %@, although the account was removed", inWords(*mark), path), excerptAt(text, at));
    }
}

std::set<std::string> Eyes::neverMetByOwner() {
    std::lock_guard guard(mutex_);
    std::set<std::string> never;
    for (const auto& mark : marks.all())
        if (!met_.contains(inWords(mark))) never.insert(inWords(mark));
    return never;
}

static double inSeconds(Duration duration) { return double(duration / 1ms) / 1000; }

void Eyes::tellWhatTheySaw() {
    std::lock_guard guard(mutex_);
    for (const auto& [what, sight] : sights_)
        ADD_FAILURE() << format("%@: %d times, first after %.3f s, %.3f s into that turn: %@", what, sight.times, inSeconds(sight.first),
                                inSeconds(sight.sinceChange), sight.excerpt);
    sights_.clear();
}

}  // namespace dulm
