#pragma once
#include "app/testing/marks.h"
#include "simulator/services/users.h"
#include "simulator/watch/data_store.h"
#include "sso/testing/phone_with_services.h"

namespace dulm {

/// See whatever of one person reaches the next, who has the phone now: in any request, on the screen, on the watch, and in the files when
/// an account was removed. They look by themselves, all the time; what they saw fails the test at its end, and says which mark was where,
/// how often, and when first. A test that gives a person something of their own says so: `eyes.marks.add("Ada", "a word", "xylophone")`.
class Eyes {
public:
    explicit Eyes(PhoneWithServices& world);

    Marks marks;
    /// Each process anew.
    void watchOver(ScriptedServer& network);
    const services::User* user();                                  // whose phone it is now; null for a guest
    void lookAt(std::string_view text, const std::string& where);  // "is on a page"
    void lookAtScreen();
    void lookAtWatch(const watch::DataStore& store);
    void lookAtFiles();  // for what is left of accounts that aren't on the phone

    /// What its owner has never met proves nothing by being seen nowhere else.
    std::set<std::string> neverMetByOwner();
    void tellWhatTheySaw();

    static std::string nameOf(const services::User* user) { return user ? user->givenName : "the guest"; }
    /// Each has a town of their own, and knows four places there.
    static CLLocationCoordinate2D placeOf(const services::User* user, int number);

private:
    struct Sight {
        int times = 0;
        Duration first{}, sinceChange{};
        std::string excerpt;
    };
    bool isForeign(const Marks::Mark& mark);
    void hear(const ScriptedServer::Heard& heard);
    void saw(const std::string& what, const std::string& excerpt);

    PhoneWithServices& world_;
    std::atomic<const services::User*> user_ = nullptr;
    std::atomic<Duration> since_ = Duration();
    std::mutex mutex_;           // guards what follows: requests are heard on any thread
    std::set<std::string> met_;  // by their owners
    std::map<std::string, Sight> sights_;
};

}  // namespace dulm
