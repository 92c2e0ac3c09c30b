#pragma once
#include <gtest/gtest.h>

#include "app/testing/application_world.h"
#include "watch_link/testing/refusing_disk.h"

namespace dulm {

/// Somebody lives with phone, watch and services: does what the table in deeds.cc offers, while what stands in troubles.cc goes wrong. The
/// seed decides what and when.
///
///     Life life(seed);
///     life.goOn(7 * 24h, Life::WithTroubles);
///     life.comeToRest();   // the troubles end
///
/// On the way everybody writes down what they were promised. Life::expectAllInOrder() looks whether that was kept, and at the rest.
class Life : public ApplicationWorld {
public:
    explicit Life(uint64_t seed);
    ~Life();

    std::string zoneAtHome = "UTC";

    enum Weather { Calm, WithTroubles };
    void goOn(Duration howLong, Weather weather);
    void comeToRest();
    void expectAllInOrder();
    /// The phone is ended in order unless it has died.
    void startAgain();
    /// Without caches, and what the stage has written down.
    size_t bytesInUse();

    void listenTo(Wrist& wrist);

    // For deeds. Each begins and ends on the home screen.

    bool does(std::initializer_list<const char*> taps);
    bool write(const std::string& text);
    /// "watch" or "other". Whoever has begun with it does nothing else until it has worked out.
    bool pairs(const std::string& watch);
    static uint32_t oneOf(size_t count) { return randomBelow(uint32_t(count)); }
    std::string newWords(const std::string& about) { return about + " " + std::to_string(++words_); }
    /// Which nobody else should meet.
    std::string newOwnWords(const std::string& about);
    /// Before the phone may become another's.
    void goWhereTheyMeet();
    /// To another account on this phone, or a guest.
    void passPhoneOn();

    /// That something has changed where the phone has to ask for it.
    void hearsLater() { changedElsewhere_ = engine.now(); }
    /// For the diary, which a failure prints.
    void note(const std::string& what);

    enum Binding { WhenWritten, AtOnce };
    /// Somebody was told that this has happened or will. A later promise about the same thing takes its place. Only a phone that
    /// dies, or ends on a full disk, before it can have written it down is excused, unless it binds at once. Whoever tries to change the
    /// thing takes the old one back first: the attempt may work out later.
    void promise(const std::string& about, std::function<bool()> isKept, Binding binding = WhenWritten) {
        promises_[about] = {std::move(isKept), binding == AtOnce ? -24h : engine.now()};
    }
    /// Of something that has to happen once. Twice is in order when an answer, or the phone, may have been lost on the way.
    void promiseOnce(const std::string& about, std::function<size_t()> times);
    void takeBack(const std::string& about) { promises_.erase(about); }
    void takeBackAllThatBegin(const std::string& with) {
        std::erase_if(promises_, [&](const auto& one) { return one.first.starts_with(with); });
    }

    // For troubles.

    enum Network { Works, WantsTermsAccepted, LeadsNowhere, IsGone };  // one page for all; silence; a phone that knows it
    void setNetworkFault(Network fault, bool present);                 // of several the worst counts
    void setClockWrongBy(double seconds);                              // everybody's
    void setLosesPackets(bool losesPackets) { losesPackets_ = losesPackets; }
    /// At that write from now on, or some steps of the phone's threads later.
    void killAtWrite(int number, uint32_t stepsLater = 0) {
        writesToLive_ = runsOn_ ? 0 : number;
        stepsToDeath_ = stepsLater;
    }
    void setDiskIsFull(bool full);
    Duration lastNonsense = -24h;  // when a service may have said it

    /// Time passes for everybody, and troubles come and go.
    using ApplicationWorld::run;
    void run(Duration duration) override;
    void phoneChangedHands() override;
    bool canReachWatch() override { return isCalm() && ApplicationWorld::canReachWatch(); }

private:
    struct Deed;
    struct Trouble;
    static constexpr Duration recoveryFromTroubles = 10min;  // after which all has to work again
    static constexpr Duration timeToMakeGood = 1h;           // for what had failed
    static const std::vector<Deed>& deeds();
    static const std::vector<Trouble>& troubles();

    void expectEachHitOnce();
    void expectPromisesKept();
    std::string whoThinksWhat();
    bool hasHeardOfOptOut();
    void expectToHearOfWhatHasGone();
    void expectQuietUntilTomorrow();
    void startPhone(bool inBackground = false);
    void goHome();
    void doSomething();
    bool isCalm(Duration since = recoveryFromTroubles) { return present_.empty() && engine.now() > lastTrouble_ + since; }
    void lookAround();
    void changeTroubles();
    void enterNetwork();
    static std::string textsOnScreen();
    int faultOfWrite();
    void die();
    bool hasWrittenAll();
    MemoryAir::Fate fateOfPacket();

    std::set<Network> networkFaults_;
    double clockIsWrongBy_ = 0;
    std::atomic<bool> losesPackets_ = false, isDead_ = false;
    const bool runsOn_ = randomBelow(2);  // a phone on which no new start heals anything
    std::atomic<int> writesToLive_ = 0;   // 0: for ever
    std::atomic<uint32_t> stepsToDeath_ = 0;
    std::atomic<int> launches_ = 0;
    std::atomic<bool> diskIsFull_ = false;
    std::atomic<Duration> diskHasRoomSince_ = Duration(0);
    std::atomic<Duration> writtenUntil_ = Duration(0);  // when the phone died, or the disk filled up that had not caught up since
    Weather weather_ = Calm;
    std::map<const Trouble*, Duration> present_;  // until when
    Duration nextTrouble_{}, lastTrouble_ = -24h, changedElsewhere_ = -24h;
    struct Promise {
        std::function<bool()> isKept;
        Duration since;
    };
    std::map<std::string, Promise> promises_;
    int words_ = 10000;  // so that none are the beginning of others
    std::string toPair_;
    std::deque<std::string> diary_;      // the last entries
    std::atomic<uint64_t> packets_ = 0;  // so far
    const std::unique_ptr<Process> death_ = Process::launch(engine, "death", [] {});
    RefusingDisk disk_{[this](auto&) { return faultOfWrite(); }};
};

struct Life::Deed {
    const char* name;
    int weight;
    /// False when it didn't work out, which is in order only while something is wrong.
    bool (*act)(Life& life);
};

struct Life::Trouble {
    const char* name;
    Duration atMost;  // 0: over at once
    void (*begin)(Life& life);
    void (*end)(Life& life);
};

}  // namespace dulm
