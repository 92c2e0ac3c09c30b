/*
 * Lives through simulated days as the owner of a phone and two watches. Simulated time is advanced
 * in slices cut where a trouble begins or ends; between pauses a deed is drawn by weight and
 * carried out on the screen, and one that fails while nothing is wrong fails the test. Troubles
 * change shared state (network faults, a full disk, lost packets, a countdown to the phone's
 * death) that the answers to requests, packets and writes are taken from. A restart forgets the
 * promises whose data may not have reached the disk. Coming to rest ends the troubles and finishes
 * an outstanding pairing.
 */
#include "simulator/week/testing/life.h"

#include "foundation/config/hosts.h"
#include "foundation/config/preference_keys.h"
#include "foundation/config/user_preferences.h"
#include "platform/calendar/event_store.h"
#include "platform/location/location_service.h"
#include "platform/system/address_book.h"
#include "platform/system/bundle.h"
#include "platform/system/network.h"
#include "platform/text/region.h"
#include "platform/ui/accessibility.h"

namespace dulm {

constexpr Date begin(739022400);  // noon of a Sunday in June 2024, by when the samples have begun
constexpr size_t diaryEntries = 400;
constexpr Duration longestPause = 2h;
constexpr Duration betweenTroubles = 90min;     // at most
constexpr Duration untilNextOfSeveral = 10min;  // at most: troubles like company
constexpr Duration timeToWriteDown = 5s;        // for what the phone has said
constexpr Duration timeToCatchUp = 65s;         // for what it has said while the disk was full

/// The phone's events and contacts, as ./run gives them.
static void copySamples(const std::string& name, const std::string& folder) {
    auto& files = NSFileManager::defaultManager();
    const auto sample = files.read(NSBundle::mainBundle().resourcePath + "/Simulator/" + name);
    // A failed ASSERT leaves only this function: the constructor goes on, with the failure
    // recorded.
    ASSERT_TRUE(sample && files.makeFolder(folder) && files.write(*sample, pathAppending(folder, name)));
}

Life::Life(uint64_t seed) : ApplicationWorld(seed) {
    engine.setWallClock(begin);
    copySamples("Home.ics", EKEventStore::folder());
    copySamples("Friends.vcf", ABAddressBook::folder());
    sockets->hosts["localhost"] = {"127.0.0.1"};
    for (const char* ofFullDisks : {"No space left on device", "isn't saved yet"}) allowComplaint(ofFullDisks);
    listenTo(addWatch());
    listenTo(addWatch("other", "22"));
    wear("watch");
    air->fate = [this](const Data&) { return fateOfPacket(); };
    services.onEvent = [this](const std::string& what) { note("        service " + what); };
    startPhone();
    EXPECT_TRUE(tap("watch 3141") && sees("Connected"));
    BXRUserPreferences::defaultUserPreferences().setValue(int(randomBelow(2)), kJEUPrefTessalineCalendarNotifications);
    // Each of the two signs in with a chance of three in four, independently, so weeks with both,
    // one or neither occur.
    for (const size_t person : {1, 0})
        if (randomBelow(4)) signIn(services::allUsers()[person]);
}

Life::~Life() {
    eyes.tellWhatTheySaw();
    if (testing::Test::HasFailure())
        for (const std::string& entry : diary_) std::cerr << entry << "\n";
    phone.reset();  // which asks for faults to the last
    // The hook holds this, so it must not outlast the object; it stays until the phone has ended.
    air->fate = {};
}

void Life::note(const std::string& what) {
    // Counts from the engine's start, not by the wall clock, which a trouble may set wrong: 26 h 5
    // min is written as "day 2, 02:05:00".
    const Duration now = engine.now();
    diary_.push_back(format("day %lld, %02lld:%02lld:%02lld  %@", int64_t(now / 24h) + 1, int64_t(now / 1h) % 24, int64_t(now / 1min) % 60,
                            int64_t(now / 1s) % 60, what));
    if (diary_.size() > diaryEntries) diary_.pop_front();
}

void Life::listenTo(Wrist& wrist) {
    // The handler is set on the watch's own queue, so that it doesn't change under work running
    // there.
    wrist.watch->queue->sync([&] {
        wrist.store->onEvent = [this, name = wrist.watch->name](const std::string& what) { note(format("        the %@ %@", name, what)); };
    });
}

void Life::startPhone(bool inBackground) {
    // Must come before the launch, or fateOfPacket would go on losing what is sent to the new
    // process. The network is likewise set up first, so that the launch already meets the faults
    // of the moment.
    isDead_ = false;
    disk_.joinProcess();
    enterNetwork();
    launch(inBackground);
    if (!Process::currentIsKilled()) phoneChangedHands();  // the new process doesn't know yet where it is
    run(1s);
}

void Life::startAgain() {
    if (!Process::currentIsKilled()) phone->end();
    // Asked again, as the phone may also die while it ends. Then, or with writes outstanding, only
    // promises older than the last complete write less 5 s stay: with that write at 100 s, one
    // made at 94 s is kept and one made at 97 s dropped.
    if (Process::currentIsKilled() || !hasWrittenAll())
        std::erase_if(promises_, [&](const auto& one) { return one.second.since > writtenUntil_.load() - timeToWriteDown; });
    const Region region = currentRegion();
    const bool inBackground = randomBelow(2);  // by the system, for the watch
    note(inBackground ? "the phone starts again, in the background" : "the phone starts again");
    // Makes a death still queued by die() for the former launch spare the new one.
    ++launches_;
    restartPhone();
    currentRegion() = region;
    startPhone(inBackground);
    lastTrouble_ = engine.now();
}

// Zero times always breaks the promise. If it was made in calm and no trouble has come since, the
// first check wants exactly one; otherwise it accepts what it finds. From then on the number may
// fall but not rise: after 2, a 3 fails, while a 1 passes and becomes the new limit.
void Life::promiseOnce(const std::string& about, std::function<size_t()> times) {
    promise(about, [this, times, before = isCalm() ? lastTrouble_ : never, known = size_t(0)]() mutable {
        const size_t now = times(), most = known ? known : lastTrouble_ == before ? 1 : now;
        if (now == 0 || now > most) return false;
        known = now;
        return true;
    });
}

// Days

void Life::goOn(Duration howLong, Weather weather) {
    weather_ = weather;
    nextTrouble_ = engine.now() + 1ms * randomBelow(betweenTroubles / 1ms);
    for (const Duration end = engine.now() + howLong; engine.now() < end && !testing::Test::HasFailure();) {
        // Two pauses in three stay under a minute, the others under two hours, so deeds come both
        // in quick succession and far apart.
        const Duration atMost = randomBelow(3) ? Duration(1min) : longestPause;
        run(1ms * randomBelow(uint32_t(atMost / 1ms)));
        if (Process::currentIsKilled() || (weather == WithTroubles && !runsOn_ && randomBelow(20) == 0)) startAgain();
        try {
            doSomething();
        } catch (const Ended&) {}  // the phone has died under the user's finger
    }
}

void Life::doSomething() {
    goHome();
    if (randomBelow(2)) lookAround();
    if (testing::Test::HasFailure()) return;

    // With weights 3, 1 and 2, a drawn 4 passes the first (leaving 1) and the second (leaving 0)
    // and chooses the third. A weight of 0 is never chosen.
    int all = 0;
    for (const Deed& deed : deeds()) all += deed.weight;
    int drawn = int(randomBelow(uint32_t(all)));
    const Deed* chosen = deeds().data();
    for (; drawn >= chosen->weight; ++chosen) drawn -= chosen->weight;

    const Deed pairsAgain{"pairs the watch at last", 0, [](Life& life) { return life.pairs(life.toPair_); }};
    // An unfinished pairing displaces whatever was drawn, until it succeeds.
    if (!toPair_.empty()) chosen = &pairsAgain;

    const bool wasCalm = isCalm();
    note(chosen->name);
    const bool workedOut = chosen->act(*this);
    if (Process::currentIsKilled()) return;
    if (!workedOut) note("  … which doesn't work out");
    // Calm is asked before and after, so a trouble that came during the deed excuses it too.
    if (!workedOut && wasCalm && isCalm()) {
        ADD_FAILURE() << chosen->name << ": doesn't work, although nothing is wrong. The screen: " << textsOnScreen();
        return;
    }
    goHome();
    if (!Process::currentIsKilled() && randomBelow(2)) UIApplication::sharedApplication().enterBackground();
}

std::string Life::textsOnScreen() {
    std::string texts;
    for (const auto& element : UIScreenReader::current().elements()) texts += "[" + element->accessibilityLabel().value_or("") + "] ";
    return texts;
}

/// As anybody would: by whatever leads out.
void Life::goHome() {
    constexpr const char* waysOut[] = {"cover",
                                       "Choose another watch",
                                       "Keep my watch",
                                       "Cancel",
                                       "Close",
                                       "OK",
                                       "Done",
                                       "Back",
                                       "kJEUAutomationVeyOptInNoMaybeLaterButton"};
    constexpr int patience = 240;  // a sign-in can't be left before its server answers, or a minute is over
    // 240 looks half a second apart make two minutes. Each look taps at most one way out, then
    // gives the screen time to change.
    for (int look = 0; look < patience && !Process::currentIsKilled(); ++look, run(500ms)) {
        if (user.find("Watch faces") && user.canReach("More")) return;
        for (const char* way : waysOut)
            if (user.find(way) && user.tap(way)) break;
    }
    if (!Process::currentIsKilled()) ADD_FAILURE() << "There is no way home. The screen: " << textsOnScreen();
}

bool Life::does(std::initializer_list<const char*> taps) {
    for (const char* name : taps)
        if (!tap(name)) return false;
    return true;
}

bool Life::pairs(const std::string& watch) {
    // Remembered before the first step, so that a failure at any later one leaves the watch for
    // doSomething to try again.
    toPair_ = watch;
    wear(watch);
    if (!does({"More", "Pair a watch again", wrist().pairing->name().c_str()})) return false;
    if (!eventually([&] { return wrist().watch->isIntroduced(); }, 2min)) return false;
    if (!sees("Connected")) goHome();  // a bug report that had waited on that watch opens its form
    if (!sees("Connected")) return false;
    // Called from doSomething, watch refers to toPair_ itself and is emptied here as well, so it
    // can't be read after this.
    toPair_.clear();
    return true;
}

bool Life::write(const std::string& text) {
    return eventually([&] { return user.type(text); });
}

// Troubles

void Life::run(Duration duration) {
    const Duration end = engine.now() + duration;
    do {
        changeTroubles();
        Duration next = weather_ == WithTroubles ? std::min(end, nextTrouble_) : end;
        for (const auto& [trouble, until] : present_) next = std::min(next, until);
        // At least a microsecond, so that time moves on even when a trouble is due at this very
        // moment.
        ApplicationWorld::run(std::max(next - engine.now(), Duration(1us)));
    } while (engine.now() < end);
}

/// Also from the walk that the one before was on.
void Life::phoneChangedHands() { LocationService::current().replay({{Eyes::placeOf(eyes.user(), 0)}}); }

void Life::changeTroubles() {
    const Duration now = engine.now();
    // Endings come before the check for calm, so troubles also end in calm weather. An end() must
    // not change present_, which is being walked through here.
    std::erase_if(present_, [&](const auto& one) {
        if (one.second > now) return false;
        note(format("%@: over", one.first->name));
        one.first->end(*this);
        lastTrouble_ = now;
        return true;
    });
    if (weather_ == Calm || now < nextTrouble_) return;
    // One time in three the next trouble follows within 10 minutes, so that several can overlap.
    nextTrouble_ = now + 1ms * randomBelow(uint32_t((randomBelow(3) ? betweenTroubles : untilNextOfSeveral) / 1ms));
    const Trouble& trouble = troubles()[randomBelow(uint32_t(troubles().size()))];
    if (present_.contains(&trouble)) return;
    note(trouble.name);
    trouble.begin(*this);
    lastTrouble_ = now;
    // A trouble with no duration is over once begun: it isn't kept in present_, and its end()
    // isn't called from here.
    if (trouble.atMost > 0s) present_[&trouble] = now + 1ms * randomBelow(uint32_t(trouble.atMost / 1ms));
}

void Life::setNetworkFault(Network fault, bool present) {
    if (present)
        networkFaults_.insert(fault);
    else
        networkFaults_.erase(fault);
    enterNetwork();
}

void Life::enterNetwork() {
    // Faults may overlap, and the highest in the set's order wins, so the order of Network's
    // values matters. When one is lifted, the next highest takes effect.
    const Network worst = networkFaults_.empty() ? Works : *networkFaults_.rbegin();
    const std::string everything = "http", feedback = hosts::https(hosts::search, "/feedback");
    for (const std::string& where : {everything, feedback}) {
        if (worst == IsGone)
            network->failOn(where, NSURLErrorNotConnectedToInternet);
        else if (worst == LeadsNowhere)
            network->on(where, always({.neverAnswers = true}));
        else if (worst == WantsTermsAccepted && where == feedback)  // for which any page says that it has come
            network->failOn(where, NSURLErrorServerCertificateUntrusted);
        else if (worst == WantsTermsAccepted)
            network->on(where, always(services::textAnswer(200, "<title>Café Harbour</title>Please accept our terms.", "text/html")));
        else
            network->on(where, [this](const ServerRequest& request) { return services.answer(request); });
    }
    // Both marks are cleared first, so that going from one fault to another leaves nothing of the
    // former.
    for (const char* address : {"10.0.0.1", "127.0.0.1"}) {
        sockets->refusing.erase(address);
        sockets->unreachable.erase(address);
        if (worst == IsGone) sockets->refusing[address] = ENETUNREACH;
        if (worst == LeadsNowhere) sockets->unreachable.insert(address);
    }
    if (worst == IsGone) sockets->resetConnections();
    // Only a missing network shows in the flags; under the other faults the phone is told that it
    // is reachable and has to find out by trying.
    PhoneNetwork::current().setFlags(worst == IsGone ? 0 : uint32_t(kSCNetworkReachabilityFlagsReachable));
}

void Life::setDiskIsFull(bool full) {
    // Must be asked before diskIsFull_ changes, since hasWrittenAll() is false on a full disk. A
    // dead phone writes nothing more, so its mark stays.
    if (full && !isDead_ && hasWrittenAll()) writtenUntil_ = engine.now();
    diskIsFull_ = full;
    if (!full) diskHasRoomSince_ = engine.now();
}

bool Life::hasWrittenAll() { return !diskIsFull_ && engine.now() >= diskHasRoomSince_.load() + timeToCatchUp; }

void Life::setClockWrongBy(double seconds) {
    // The error is absolute, not added to the last: going from 3600 to 600 sets the clock back by
    // 3000 s, and 0 makes it right again.
    engine.setWallClock(engine.wallClock() + (seconds - std::exchange(clockIsWrongBy_, seconds)));
    accountsService()->expireAccessTokens();  // or those of the future would be good for weeks, and new ones older than the last good one
}

int Life::faultOfWrite() {
    // Zero means that no death is planned; at 3, the third write from now calls die().
    if (writesToLive_ > 0 && --writesToLive_ == 0) die();
    return diskIsFull_ ? ENOSPC : 0;
}

void Life::die() {
    // The process is taken now, not when the queued task runs, by which time another may be
    // current.
    const auto end = [this, &process = Process::current()] {
        if (hasWrittenAll()) writtenUntil_ = engine.now();
        isDead_ = true;
        process.kill();
    };
    if (stepsToDeath_ == 0) return end();
    death_->main->async([this, end, launch = launches_.load()] {
        // Lets other work go on in between, so that death can fall in the middle of it rather than
        // always at the write.
        for (uint32_t step = 0; step < stepsToDeath_; ++step) engine.maySwitch();
        if (launch == launches_ && !isDead_) end();
    });
}

/// Nobody keeps for a dead phone what a watch says to it again and again.
MemoryAir::Fate Life::fateOfPacket() {
    ++packets_;
    if (isDead_) return MemoryAir::IsLost;
    // While packets are being lost, one in 20 disappears and one in 20 comes twice; otherwise 20,
    // which can't be drawn, lets all arrive.
    const uint32_t chance = losesPackets_ ? randomBelow(20) : 20;
    return chance == 0 ? MemoryAir::IsLost : chance == 1 ? MemoryAir::ArrivesTwice : MemoryAir::Arrives;
}

void Life::comeToRest() {
    weather_ = Calm;
    // Due now, so that the run below ends them through their own end(), which undoes what they
    // did.
    for (auto& [trouble, until] : present_) until = engine.now();
    writesToLive_ = 0;
    run(1min);
    // A death queued before the countdown was cleared may still have come during that minute.
    if (Process::currentIsKilled()) startAgain();
    run(timeToMakeGood);
    while (!toPair_.empty() && !testing::Test::HasFailure()) {
        doSomething();
        run(1min);  // for what a new watch is sent first
    }
}

}  // namespace dulm
