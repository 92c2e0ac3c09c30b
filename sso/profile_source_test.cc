/*
 * Runs the source against a simulated network and people service, with a user signed in before
 * each test. The tests start fetches, let run() work through what is queued or pass some time, and
 * then look at callbacks, cached files and counts of requests. Calls made without a run() between
 * them overlap on purpose, to show who joins whose fetch.
 */
#include "sso/profile_source.h"

#include <gmock/gmock.h>

#include "simulator/services/people_service.h"
#include "sso/testing/sso_world.h"

namespace dulm {
namespace {

using testing::ElementsAre;
using testing::EndsWith;
using testing::HasSubstr;

constexpr const char* people = "/vorn/v2whitelisted/people/me";

struct Profiles : testing::Test, SSOWorld {
    Profiles() {
        run();
        signIn();
    }
    SSOIdentity::Ref ada() { return service->identityForUserID(services::sampleUser().id); }
    SSOProfileSource& source() { return service->profileSource(); }
    Heard<SSOProfile> fetch(bool useCached) {
        Heard<SSOProfile> heard;
        source().fetchProfileForIdentity(ada(), useCached, heard);
        // Answers must come later, even from the cache, so none may be there when the call
        // returns.
        EXPECT_EQ(heard.calls(), 0u);
        return heard;
    }
    std::pair<int64_t, int64_t> profilesAndPicturesSent() {
        // What is still queued is sent first. The counts add up over the whole test, also across a
        // relaunch.
        run();
        const Value report = services.get<services::PeopleService>()->report();
        return {report["profiles"].int64(), report["pictures"].int64()};
    }
    static std::vector<std::string> files(const std::string& folder = services::sampleUser().id) {
        return NSFileManager::defaultManager().list(pathAppending(SSOProfileCache::folder(), folder)).valueOr({});
    }
    using Sent = std::pair<int64_t, int64_t>;
};

TEST_F(Profiles, AreFetchedOnceForAllWhoAskWithPicturesOfTheRightSize) {
    Posted pictures(kSSOProfileSourceProfileImageDidUpdate);
    const Heard<SSOProfileSource::Image> picture;
    // The first call finds nothing cached and starts a request; the second, which refuses the
    // cache, joins it, as does the picture below.
    const Heard<SSOProfile> heard[] = {fetch(true), fetch(false)};
    source().fetchProfileImageForIdentity(ada(), picture);
    EXPECT_EQ(profilesAndPicturesSent(), Sent(1, 2));
    EXPECT_EQ(heard[0].value(), heard[1].value());
    EXPECT_EQ(SSOProfileSource::primaryGivenNameForProfile(heard[0].value()), "Ada");
    EXPECT_EQ(ada()->userFullName(), "Ada Sample");
    EXPECT_EQ(picture.value()->size(), (CGSize{40, 40}));
    EXPECT_EQ(pictures.last(kSSOProfileSourceNewProfileImage), picture.value());
    EXPECT_EQ(SSOProfileSource::imageForProfile(source().cachedProfileForIdentity(*ada())), picture.value());
    EXPECT_EQ(source().cachedCoverImageForIdentity(*ada())->size(), (CGSize{320, 180}));
    EXPECT_THAT(files(), ElementsAre("Cover.png", "Profile-40.png", "Profile.plist"));

    source().setProfileImageWidth(30);
    EXPECT_EQ(source().profileImageWidth(), 40u);
    source().setProfileImageWidth(64);
    // The profile is cached, but no picture of 64 points is, so the last request is for 64 * 2 =
    // 128 pixels.
    fetch(true);
    run();
    EXPECT_THAT(network->heard().back().url, EndsWith("/s128-c/photo.png"));
    EXPECT_EQ(source().defaultSizeProfileImageForIdentity(*ada())->size(), (CGSize{40, 40}));
}

TEST_F(Profiles, AreThereAtOnceAfterARestartAndRefreshedOnceALaunchThenHourly) {
    fetch(true);
    run();
    relaunch();
    EXPECT_EQ(ada()->userFullName(), "Ada Sample");
    EXPECT_TRUE(SSOProfileSource::imageForProfile(source().cachedProfileForIdentity(*ada())));
    // The launch fetches the profile once more, but its picture URLs are the same and no picture
    // is loaded.
    EXPECT_EQ(profilesAndPicturesSent(), Sent(2, 2));

    services.get<services::PeopleService>()->changePictures();
    // After 50 minutes (3000 s) the profile is younger than the 3600 s allowed. 11 more make 3660
    // s: one profile is sent, and two pictures because their URLs have changed.
    for (const auto& [away, sent] : {std::pair(50min, Sent(2, 2)), std::pair(11min, Sent(3, 4))}) {
        UIApplication::sharedApplication().enterBackground();
        run(away);
        UIApplication::sharedApplication().enterForeground();
        EXPECT_EQ(profilesAndPicturesSent(), sent);
    }
    // A hash that does not match makes the launch clear the files; they are looked at before the
    // next run(), which could fetch them again.
    NSUserDefaults::standardUserDefaults().setObject(Data("of another query"), "SSOProfileSourceUserDefaultFieldsParameterHashDataKey");
    relaunch();
    EXPECT_THAT(files(), ElementsAre());
}

TEST_F(Profiles, ThePictureIsTheLatestProfilesAlsoWhenItChangesOnTheWay) {
    services.get<services::PeopleService>()->misbehave({.kind = services::Fault::Delay, .times = 2, .path = "/people/"});
    fetch(true);
    run(2s);
    services.get<services::PeopleService>()->changePictures();
    fetch(false);
    run(1min);
    // The last request shows that the changed picture was asked for, the pixel below which one was
    // kept.
    EXPECT_THAT(network->heard().back().url, HasSubstr("/2/"));
    EXPECT_EQ(source().cachedProfileImageForIdentity(*ada())->bitmap()->at(0, 0), 0xff4080c0);
}

TEST_F(Profiles, APictureThatIsRemovedOnTheWebGoesHereToo) {
    fetch(true);
    run();
    ASSERT_TRUE(source().cachedProfileImageForIdentity(*ada()));
    services.get<services::PeopleService>()->hasPictures = false;
    fetch(false);
    run();
    EXPECT_FALSE(source().cachedProfileImageForIdentity(*ada()));
    // The cover goes as well: an empty URL stores null for either type, and that deletes the file.
    EXPECT_THAT(files(), ElementsAre("Profile.plist"));
}

TEST_F(Profiles, FailuresReachThoseWhoWaitAndStopNothing) {
    // The first two are no JSON dictionary and fail as profiles, an error the picture fetch hands
    // on. The other two pass as profiles, one without a usable URL and one whose URL gives bytes
    // that are no picture.
    const std::pair<const char*, int64_t> cases[] = {
        {"[]", -206},
        {"", -206},
        {R"({"images": 5, "names": [null]})", -207},
        {R"({"images": [{"url": "https://junk.test/a"}]})", -207},
    };
    network->on("https://junk.test/", [](auto&) { return ServerAnswer{.body = "no picture"}; });
    for (auto& [reply, code] : cases) {
        answer(people, reply);
        // Otherwise a profile cached in the case before would be used, and this reply not asked
        // for.
        source().removeCachedDataForIdentity(*ada());
        const Heard<SSOProfileSource::Image> picture;
        source().fetchProfileImageForIdentity(ada(), picture);
        run();
        EXPECT_EQ(picture.code(), code) << reply;
    }
    const Heard<SSOProfile> ofNobody;
    source().fetchProfileForIdentity(make<SSOIdentityPrivate>(service->configuration), ofNobody);
    run();
    EXPECT_EQ(ofNobody.code(), -209);
}

TEST_F(Profiles, ReachEverybodyWhoWaitsAlsoAfterOneWhoThrows) {
    expectComplaint("no use");
    source().fetchProfileForIdentity(ada(), false, [](auto&) { throw std::runtime_error("no use"); });
    const auto heard = fetch(false);
    run();
    EXPECT_EQ(heard.calls(), 1u);
}

TEST_F(Profiles, GoWithTheirIdentityEvenWhileOnTheirWay) {
    fetch(true);
    run();
    services.get<services::PeopleService>()->misbehave({.kind = services::Fault::Delay});
    const auto late = fetch(false);
    run(1s);
    service->forgetIdentity(ada());
    run(1min);
    // Who waits still gets an answer, but nothing is cached for an identity without valid auth, so
    // not even the user's folder comes back.
    EXPECT_EQ(late.calls(), 1u);
    EXPECT_THAT(files(""), ElementsAre());
}

TEST_F(Profiles, ComeAlsoForWhoSignsInAgainWhileTheFormerOneIsOnItsWay) {
    services.get<services::PeopleService>()->misbehave({.kind = services::Fault::Delay, .delay = 50s});
    fetch(true);
    run(1s);
    service->forgetIdentity(ada());
    signIn();
    // The same user now has a new identity object, and as the waiting lists go by identity, this
    // fetch does not join the delayed one.
    fetch(true);
    run(1min);
    EXPECT_TRUE(source().cachedProfileImageForIdentity(*ada()));
}

TEST_F(Profiles, AUserIDLeadsNowhereButToItsOwnFolder) {
    fetch(true);
    run();
    // The last one leads up and back into the cache folder itself, which holds the folders of all
    // users. The three files are two pictures and the profile.
    for (auto* userID : {"", ".", "..", "../com.quemba.commmon.SSO"}) {
        const auto hostile = make<SSOIdentityPrivate>(service->configuration);
        hostile->auth()->setUserID(userID);
        source().removeCachedDataForIdentity(*hostile);
        EXPECT_EQ(files().size(), 3u) << userID;
    }
}

TEST_F(Profiles, ADisabledPictureIsGreyAndDrawnOnce) {
    const auto red = std::make_shared<Bitmap>(1, 1);
    red->pixels = {0xffff0000};
    const auto image = make<UIImage>(red);
    EXPECT_EQ(source().disabledProfileImageForImage(image)->bitmap()->at(0, 0), 0xff4d4d4d);
    EXPECT_EQ(source().disabledProfileImageForImage(image), source().disabledProfileImageForImage(image));
}

}  // namespace
}  // namespace dulm
