/*
 * Plays several applications against one keychain folder and checks that none loses or hides what
 * another has written. Two stores, alpha and beta, work on the same items, while `store` plants
 * records of further applications, broken ones included. Contention is staged in two ways: a test
 * keeps a record that has since been rewritten and hands it in, or the contention block changes an
 * item in the middle of a call. Errors are compared as the text of their whole chain, so codes,
 * wording and nesting are all fixed here.
 */
#include "location_reporting/shared_keychain/keychain.h"

#include <gmock/gmock.h>

#include "location_reporting/testing/reporting_world.h"
#include "location_reporting/testing/shared_keychain.h"
#include "platform/storage/property_list.h"
#include "platform/storage/testing/limits.h"
#include "sso/testing/sso_world.h"

namespace dulm {
using namespace testing;

namespace {

// Each error of the chain gives its code, a space, its text and a bar. One from another domain
// keeps only the code, so a keychain status reads "-25299 |". Success gives the empty string.
std::string textsOf(NSError error) {  // with the causes
    std::string texts;
    for (; error; error = ULRUnderlyingError(error))
        texts += format("%ld %@|", error.code(), error.domain() == ULRErrorDomain ? error.localizedDescription() : "");
    return texts;
}
template <class T>
std::string textsOf(const Result<T>& result) {
    return textsOf(result.error());
}

/// Two applications on a phone: this one and beta, which is installed; gamma isn't any more.
struct SharedKeychain : Test {
    SharedKeychain() { UIApplication::sharedApplication().knownSchemes.push_back("betaulr"); }
    /// What some application has left there.
    static void store(const ULRSharedItems& kind, const std::string& account, const Value& metadata) {
        // Replaces whatever stands under that account. The status of the deletion is ignored
        // because there may be nothing to delete, but the add has to succeed.
        Dictionary item = *kind.query(account);
        (void)SecItemDelete(item);
        // Data goes in as it is, which lets a test plant bytes that are no property list; any
        // other value is serialized first.
        item.emplace(kSecAttrGeneric, metadata.getIf<Data>() ? *metadata.getIf<Data>() : *propertyListFromValue(metadata));
        EXPECT_EQ(SecItemAdd(item), errSecSuccess);
    }
    static std::set<std::string> accountsOf(const ULRSharedItems& kind) {
        // A set, so the accounts come out sorted and the tests can list them with ElementsAre
        // whatever order the keychain returns.
        std::set<std::string> accounts;
        for (auto& entry : *kind.all()) accounts.insert(entry[kSecAttrAccount].string());
        return accounts;
    }
    static Dictionary metadata(Dictionary more = {}, int level = 10) {
        more.insert({{"libraryLevel", level},
                     {"lastModifiedDate", Date::now()},
                     {"lastUpdateDate", Date::now()},
                     {"lastActivityDate", Date::now()}});
        return more;
    }

    // The members are built in this order and destroyed in reverse, so the world is there before
    // the stores and outlives them. The constructor's body, which makes beta known as installed,
    // runs only after all of them.
    ReportingWorld world;
    const std::shared_ptr<ULRKeychain> alpha = becomeApplication("alphaulr", Keychain::keychain().folder);
    const std::shared_ptr<ULRKeychain> beta = ULRKeychain::create("betaulr");
    const SSOIdentity::Ref user = make<SampleSSOIdentity>("42");
    // The ID contains the colon that also separates the fields of an account: with device 7 the
    // identity's account would be "a:b:7".
    const SSOIdentity::Ref otherUser = make<SampleSSOIdentity>("a:b");
};

// Identities and devices

TEST_F(SharedKeychain, WhoeverAsksFirstMakesTheIdentityForAll) {
    // Merely asking for an existing identity must leave nothing behind, not even a device.
    EXPECT_FALSE(*alpha->existingIdentityForSSOIdentity(user));
    EXPECT_THAT(accountsOf(deviceItems), IsEmpty());
    std::shared_ptr<ULRIdentity> betas;
    // Runs after alpha has found no identity and before it adds one. Beta's item is there first,
    // so alpha has to drop its own and return beta's, which the scheme of the last change proves
    // below.
    alpha->setTestingContentionBlock([&] { betas = *beta->identityForSSOIdentity(user); });
    const auto alphas = *alpha->identityForSSOIdentity(user);
    ASSERT_TRUE(alphas && betas);
    EXPECT_TRUE(alphas->isEqual(*betas));
    EXPECT_EQ(alphas->lastModifiedIdentifyingURLScheme, "betaulr");
    EXPECT_TRUE(alphas->isEqual(**beta->existingIdentityForSSOIdentity(user)));
    EXPECT_THAT(accountsOf(identityItems), ElementsAre(format("42:%d", alphas->deviceID())));
    EXPECT_EQ(alphas->keychainEntry.at(kSecAttrAccessible), Value(kSecAttrAccessibleAlwaysThisDeviceOnly));
}

TEST_F(SharedKeychain, SettingsAreWrittenOnlyOverWhatWasRead) {
    const auto first = *alpha->identityForSSOIdentity(user);
    auto withMore = first->keychainMetadata;
    // A key that this code doesn't know stands for one from another application. It makes the
    // stored bytes differ from those in `first`, and it has to survive the settings update by beta
    // further down.
    withMore["future"] = "kept";
    store(identityItems, format("42:%d", first->deviceID()), withMore);
    EXPECT_EQ(textsOf(alpha->updateIdentity(first, nullptr)),
              "1009 ULRKeychain unable to update ULR identity, it has changed since being read.|");
    EXPECT_EQ(textsOf(alpha->removeIdentity(first)), "1009 ULRKeychain unable to remove ULR identity, it has changed since being read.|");

    const auto settings = settingsFromJSON({{"reportingEnabled", true}});
    // Beta writes with an identity that alpha has read. What counts is that the bytes still match,
    // not which store read them.
    EXPECT_EQ(textsOf(beta->updateIdentity(*alpha->identityForSSOIdentity(user), settings)), "");
    const auto second = *alpha->identityForSSOIdentity(user);
    EXPECT_TRUE(second->serverSettings->isReportingEnabled());
    EXPECT_EQ(second->keychainMetadata.at("future"), Value("kept"));
    EXPECT_EQ(second->lastModifiedIdentifyingURLScheme, "betaulr");
    EXPECT_TRUE(alpha->updateIdentity(second, nullptr));
    EXPECT_FALSE((*alpha->identityForSSOIdentity(user))->serverSettings);

    EXPECT_TRUE(alpha->removeIdentity(*alpha->identityForSSOIdentity(user)));
    // The same outdated identity was refused above while a changed item stood there. With the item
    // gone there is nothing left to protect, so removing it succeeds, whereas updating it is an
    // error with a code of its own.
    EXPECT_TRUE(alpha->removeIdentity(first));
    EXPECT_EQ(textsOf(alpha->updateIdentity(first, nullptr)), "1010 ULRKeychain unable to update ULR identity, it has been deleted.|");
    EXPECT_FALSE(*alpha->existingIdentityForSSOIdentity(user));
}

TEST_F(SharedKeychain, NothingButSettingsComesOutOfAnIdentitysArchive) {
    // Asking for the identity first makes the device, whose number is part of the account. The
    // cases below then write over that one item.
    const std::string account = format("42:%d", (*alpha->identityForSSOIdentity(user))->deviceID());
    const std::string failure = "1004 ULRKeychain failed to deserialize ULR identity server settings.|1004 ULRKeychain ";
    ULRRegisterArchivedRecords();
    // The cases go from the inside out: a sound archive of the wrong type, bytes that are no
    // archive, a level of 0, then metadata that is no property list, no dictionary or empty. The
    // last case is no error, yet gives no identity.
    const struct {
        Value metadata;
        std::string error;
    } cases[] = {
        {metadata({{"wexdalSettings", *NSKeyedArchiver::archivedData(sampleLocation())}}), failure + "unexpected type for ULR"},
        {metadata({{"wexdalSettings", *NSKeyedArchiver::archivedData("text")}}), failure + "unexpected type for ULR"},
        {metadata({{"wexdalSettings", Data("garbage")}}), failure + "exception while deserializing ULR identity server settings.|"},
        {metadata({}, 0), "1004 ULRKeychain bad ULR identity metadata.|"},
        {Data("garbage"), "1005 ULRKeychain ULR identity metadata failed to deserialize.|"},
        {Array{1},
         "1005 ULRKeychain ULR identity metadata failed to deserialize.|1005 ULRKeychain unexpected type for deserialized ULR "
         "identity metadata.|"},
        {Data(), "1002 ULRKeychain ULR identity metadata missing.|"},
        {metadata({{"urlScheme", "Not valid"}}), ""},  // and no identity
    };
    for (auto& one : cases) {
        store(identityItems, account, one.metadata);
        const auto identity = alpha->identityForSSOIdentity(user);
        // Covers both outcomes, an error and a null identity without an error.
        EXPECT_FALSE(identity.valueOr(nullptr));
        EXPECT_THAT(textsOf(identity), StartsWith(one.error));
        // Needed because every text starts with the empty string: without this line the last case
        // would pass with any error.
        EXPECT_EQ(textsOf(identity).empty(), one.error.empty());
    }
    // Metadata written as an XML property list has to be understood as well.
    store(identityItems, account, *propertyListFromValue(metadata(), PropertyListFormat::Xml));
    EXPECT_TRUE(*alpha->identityForSSOIdentity(user));
}

TEST_F(SharedKeychain, IsOutOfReachWithoutTheSharedGroup) {
    // This process never joins the shared group. It is pointed at the same folder, so the items
    // are there and only the missing permission can keep it out.
    auto outsider = Process::launch(world.engine, "outsider", [folder = Keychain::keychain().folder, user = user] {
        Keychain::keychain().folder = folder;
        // Creating a store doesn't ask for the permission; the first call that needs the keychain
        // is refused.
        const auto store = ULRKeychain::create("gammaulr");
        const std::string refused = "100 ULRKeychain does not have ULR Keychain access group permissions.|";
        EXPECT_EQ(textsOf(store->identityForSSOIdentity(user)), refused);
        EXPECT_EQ(textsOf(store->disavowAllResponsibilities()), refused);
    });
    world.run(1s);
    EXPECT_FALSE(ULRKeychain::create("Gamma"));
    EXPECT_FALSE(ULRKeychain::create("gammaulr", 0));
    // The empty ID fails when the account is built, with code 500, and the device query wraps that
    // in 1003. The keychain isn't searched at all.
    EXPECT_EQ(textsOf(alpha->identityForSSOIdentity(make<SampleSSOIdentity>(""))),
              "1003 ULRKeychain keychain ULR device query failure.|500 ULRKeychain SSO identity missing user ID.|");
}

TEST_F(SharedKeychain, ThatCannotBeReadAtTheLaunchIsInReachOnceItCan) {
    world.expectComplaint("keychain");
    // The keychain becomes unreadable either before the access group was ever asked for or after
    // it was found once. In both cases a failed check must not be remembered.
    for (const bool isLockedBetweenTheProbes : {false, true}) {
        auto program = Process::launch(world.engine, "program", [=, folder = Keychain::keychain().folder] {
            ULRKeychainAccess::joinSharedAccessGroup();
            if (isLockedBetweenTheProbes) (void)ULRKeychainAccess::accessGroup();
            // Nothing can lie below /dev/null, since it isn't a directory, so no keychain can be
            // opened there.
            Keychain::keychain().folder = "/dev/null/locked";
            EXPECT_FALSE(ULRKeychainAccess::appHasULRKeychainGroupAccess());
            Keychain::keychain().folder = folder;
            EXPECT_TRUE(ULRKeychainAccess::appHasULRKeychainGroupAccess());
        });
        world.run(1s);
    }
}

// Responsibility

TEST_F(SharedKeychain, OnlyOneApplicationTakesAnAccount) {
    const auto identity = *alpha->identityForSSOIdentity(user);
    EXPECT_FALSE(*alpha->currentResponsibilityForIdentity(identity));
    EXPECT_TRUE(alpha->assumeResponsibilityForIdentity(identity, nullptr));
    // Without a prior responsibility the item may only be added. Alpha's is there already, hence
    // -25299, errSecDuplicateItem.
    EXPECT_EQ(textsOf(beta->assumeResponsibilityForIdentity(identity, nullptr)),
              "1000 ULRKeychain unable to create ULR responsibility.|-25299 |");
    const auto alphas = *beta->currentResponsibilityForIdentity(identity);
    EXPECT_EQ(alphas->identifyingURLScheme, "alphaulr");
    // Lets time pass, so that the dates in alpha's renewed record differ from those in `alphas`.
    // With equal bytes beta's outdated copy would still match.
    world.run(1s);
    EXPECT_TRUE(alpha->assumeResponsibilityForIdentity(identity, alphas));
    // Alpha has renewed its record since this copy was read, so no item has those bytes any more:
    // -25300, errSecItemNotFound. Beta succeeds once it has read again.
    EXPECT_EQ(textsOf(beta->assumeResponsibilityForIdentity(identity, alphas)),
              "1000 ULRKeychain unable to assume ULR responsibility.|-25300 |");
    EXPECT_TRUE(beta->assumeResponsibilityForIdentity(identity, *beta->currentResponsibilityForIdentity(identity)));
    // The record handed in names alpha, but beta holds the account now. The call succeeds and must
    // leave beta's item alone; handing in beta's own record is refused with 1012.
    EXPECT_TRUE(alpha->removeResponsibility(alphas));  // it isn't alpha's any more
    EXPECT_EQ((*alpha->currentResponsibilityForIdentity(identity))->identifyingURLScheme, "betaulr");
    EXPECT_THAT(textsOf(alpha->removeResponsibility(*alpha->currentResponsibilityForIdentity(identity))), StartsWith("1012 "));
}

TEST_F(SharedKeychain, ResponsibilitiesAreGivenUpAndThoseOfMissingApplicationsCleared) {
    const auto kept = *alpha->identityForSSOIdentity(user);
    store(responsibilityItems, "42", metadata({{"urlScheme", "alphaulr"}}));
    store(responsibilityItems, "43", metadata({{"urlScheme", "alphaulr"}}));
    store(responsibilityItems, "44", metadata({{"urlScheme", "betaulr"}}));
    store(responsibilityItems, "45", metadata({{"urlScheme", "gammaulr"}}));
    // Of alpha's two accounts only "42" belongs to an identity that is kept, so "43" goes. Those
    // of beta and gamma aren't alpha's to give up, though gamma isn't installed.
    EXPECT_TRUE(alpha->disavowResponsibilitiesOtherThanIdentities({kept}));
    EXPECT_THAT(accountsOf(responsibilityItems), ElementsAre("42", "44", "45"));
    store(responsibilityItems, "0", metadata({{"urlScheme", ""}}));
    // The unreadable item "0" is reported and stays, but it doesn't keep "45" of the missing gamma
    // from being deleted.
    EXPECT_EQ(textsOf(alpha->scrubResponsibilitiesMissingFromDevice()), "1004 ULRKeychain bad ULR responsibility metadata.|");
    EXPECT_THAT(accountsOf(responsibilityItems), ElementsAre("0", "42", "44"));
    // False because of item "0" again; alpha's "42" is given up all the same.
    EXPECT_FALSE(alpha->disavowAllResponsibilities());
    EXPECT_THAT(accountsOf(responsibilityItems), ElementsAre("0", "44"));
}

// Restrictions and interests

TEST_F(SharedKeychain, ABrokenItemOfOthersHidesNoRestriction) {
    const auto identity = *alpha->identityForSSOIdentity(user);
    const auto schemes = [&](const ULRLookThrough<ULRSet<ULRDeviceRestriction>>& all) {
        std::set<std::string> found;
        for (auto& one : all.found) found.insert(one->identifyingURLScheme);
        return found;
    };
    // Nothing found and no error is an answer too: there are no restrictions.
    EXPECT_TRUE(alpha->allDeviceRestrictionsForIdentity(identity));
    EXPECT_EQ(textsOf(alpha->updateDeviceRestrictionForIdentity(identity, ULRLocalReportingRestriction::Unknown)),
              "1005 ULRKeychain failed to serialize metadata for new ULR device restriction.|1004 ULRKeychain ULR device restriction had "
              "unknown local restriction.|");
    EXPECT_TRUE(beta->updateDeviceRestrictionForIdentity(identity, ULRLocalReportingRestriction::BlacklistedCountry));
    // Each application has a restriction of its own, so beta's must not show up as alpha's.
    EXPECT_FALSE(*alpha->deviceRestrictionForIdentity(identity));
    EXPECT_TRUE(alpha->updateDeviceRestrictionForIdentity(identity, ULRLocalReportingRestriction::None));
    // Takes the item away between the read and the update. The update finds nothing, the next pass
    // reads null and adds the item again; the block isn't called then, because it runs only before
    // an existing item is written over.
    alpha->setTestingContentionBlock([&] { EXPECT_TRUE(alpha->removeDeviceRestrictionForIdentity(identity)); });
    EXPECT_TRUE(alpha->updateDeviceRestrictionForIdentity(identity, ULRLocalReportingRestriction::UnknownCountry));

    const std::string account = format(":42:%d", identity->deviceID());
    const Dictionary restricted{{"localReportingRestriction", 17}, {"wexdalDeviceRestriction", "x"}};
    // Two items of applications that aren't installed, and one whose account has too few fields.
    // Only the last is an error, and it must not hide the restrictions of alpha and beta.
    store(deviceRestrictionItems, "gammaulr" + account, metadata(restricted));
    store(deviceRestrictionItems, "deltaulr:42:1", metadata(restricted));
    store(deviceRestrictionItems, "two:fields", metadata(restricted));
    const auto all = alpha->allDeviceRestrictionsForIdentity(identity);
    EXPECT_THAT(schemes(all), ElementsAre("alphaulr", "betaulr"));
    EXPECT_EQ(textsOf(all.firstError), "1004 ULRKeychain keychain ULR device restriction account field mismatch.|");
    EXPECT_EQ((*alpha->deviceRestrictionForIdentity(identity))->localReportingRestriction, ULRLocalReportingRestriction::UnknownCountry);
    // Once their library level is on this list, the restrictions no longer count. The items
    // themselves stay, as the accounts after the scrub show.
    ULREnvironment::environment().deviceRestrictionBlacklistLevels = {10};
    EXPECT_THAT(schemes(alpha->allDeviceRestrictionsForIdentity(identity)), IsEmpty());

    EXPECT_FALSE(alpha->scrubDeviceRestrictionsMissingFromDevice());
    EXPECT_THAT(accountsOf(deviceRestrictionItems), ElementsAre("alphaulr" + account, "betaulr" + account, "two:fields"));
    // A restriction's account is scheme, user and device, joined by colons. With "a:b" as the user
    // it would have four fields instead of three, so it is refused when writing.
    const auto colons = *alpha->identityForSSOIdentity(otherUser);
    EXPECT_THAT(textsOf(alpha->updateDeviceRestrictionForIdentity(colons, ULRLocalReportingRestriction::None)),
                HasSubstr("missing user ID"));
}

TEST_F(SharedKeychain, ABrokenItemOfOthersHidesNoInterest) {
    const auto identity = *alpha->identityForSSOIdentity(user), other = *alpha->identityForSSOIdentity(otherUser);
    const std::string id = format("42:%d", identity->deviceID());
    EXPECT_TRUE(beta->registerReportingInterestForIdentities({identity, other}));
    EXPECT_TRUE(alpha->registerReportingInterestForIdentities({other}));
    // Removes alpha's item just before it is written over, so the registration has to notice that
    // and add it anew.
    alpha->setTestingContentionBlock([&] { EXPECT_TRUE(alpha->removeReportingInterest()); });
    // Replaces alpha's earlier list instead of adding to it, which is why only beta is still
    // interested in the other identity below.
    EXPECT_TRUE(alpha->registerReportingInterestForIdentities({identity}));
    // An interest is filed under the scheme alone, and the identities are listed inside as user
    // and device. Neither this item nor the next may be counted, and the broken one is only
    // reported.
    store(interestItems, "gammaulr", metadata({{"interestIDs", Array{id}}}));
    store(interestItems, "oldulr", metadata({{"interestIDs", Array{id}}}, 1));
    store(interestItems, "brokenulr", Data("garbage"));
    const auto interested = alpha->identifyingURLSchemesInterestedInReportingIdentity(identity);
    EXPECT_THAT(interested.found, ElementsAre("alphaulr", "betaulr"));
    EXPECT_THAT(textsOf(interested.firstError), StartsWith("1005 ULRKeychain ULR reporting interest metadata failed to deserialize.|"));
    EXPECT_THAT(alpha->identifyingURLSchemesInterestedInReportingIdentity(other).found, ElementsAre("betaulr"));
    EXPECT_FALSE(alpha->scrubReportingInterestsMissingFromDevice());
    // An empty list leaves no item for alpha at all, not one with an empty list.
    EXPECT_TRUE(alpha->registerReportingInterestForIdentities({}));
    EXPECT_THAT(accountsOf(interestItems), ElementsAre("betaulr", "brokenulr"));
}

TEST_F(SharedKeychain, AnInterestThatCouldNotBeRenewedIsWithdrawn) {
    const auto identity = *alpha->identityForSSOIdentity(user), other = *alpha->identityForSSOIdentity(otherUser);
    EXPECT_TRUE(alpha->registerReportingInterestForIdentities({identity}));
    auto& files = NSFileManager::defaultManager();
    // The first two writes fail and later ones go through. The failed update uses up both, so the
    // withdrawal that has to follow can still be written.
    int faults = 2;  // the keychain tries once more, with the room that it has put by
    files.setWriteFault([&](const std::string&) { return faults-- > 0 ? ENOSPC : 0; });
    // The same identities again need no write, so a full disk doesn't matter.
    EXPECT_TRUE(alpha->registerReportingInterestForIdentities({identity})) << "nothing is new";
    EXPECT_EQ(textsOf(alpha->registerReportingInterestForIdentities({identity, other})),
              "1000 ULRKeychain keychain ULR reporting interest update error.|-36 |");
    files.setWriteFault(nullptr);
    // The former interest, in the first identity alone, must not remain either: it would no longer
    // say what alpha wants.
    EXPECT_THAT(accountsOf(interestItems), IsEmpty());
}

// Kill requests

TEST_F(SharedKeychain, OnlyTheKillRequestThatWasHonouredIsRemoved) {
    const auto identity = *alpha->identityForSSOIdentity(user);
    EXPECT_FALSE(*alpha->reportingKillRequestForIdentity(identity));
    EXPECT_TRUE(alpha->killReportingForIdentity(identity));
    const auto first = *beta->reportingKillRequestForIdentity(identity);
    // Renews the request after beta has read it. Beta has honoured only the first, so its removal
    // must not take the second one away.
    EXPECT_TRUE(alpha->killReportingForIdentity(identity));
    const std::string gone = "1000 ULRKeychain keychain ULR reporting kill request remove error.|-25300 |";
    EXPECT_EQ(textsOf(beta->removeReportingKillRequest(first)), gone);
    const auto second = *beta->reportingKillRequestForIdentity(identity);
    EXPECT_TRUE(beta->removeReportingKillRequest(second));
    // A request that was renewed and one that is gone give the same error, because in both cases
    // no item has the bytes that were read.
    EXPECT_EQ(textsOf(beta->removeReportingKillRequest(second)), gone);
}

TEST_F(SharedKeychain, WhenItCannotBeReadNobodyKnowsWhetherThereIsAKillRequest) {
    const auto identity = *alpha->identityForSSOIdentity(user);
    EXPECT_TRUE(alpha->killReportingForIdentity(identity));
    world.expectComplaint("The keychain can’t be used");
    const NoDescriptors none;
    // Has to be an error: a null result would say that there is no kill request, and reporting
    // would go on although one is stored.
    EXPECT_EQ(textsOf(alpha->reportingKillRequestForIdentity(identity)),
              "1000 ULRKeychain keychain ULR reporting kill request read error.|-36 |");
}

TEST(SharedKeychainScrub, RemovesIdentitiesOfWhoeverHasSignedOut) {
    SSOWorld world;
    // This test doesn't use the fixture, so it has to join the group itself; otherwise the calls
    // below would be refused.
    ULRKeychainAccess::joinSharedAccessGroup();
    const auto store = ULRKeychain::create("alphaulr");
    const auto stays = world.signIn();
    // Has an identity in the keychain but was never signed in to the service, which is how a
    // signed-out account looks to the scrub.
    const auto signedOut = make<SampleSSOIdentity>("gone");
    ASSERT_TRUE(*store->identityForSSOIdentity(stays));
    ASSERT_TRUE(*store->identityForSSOIdentity(signedOut));
    EXPECT_TRUE(store->scrubIdentitiesMissingFromSSOService(world.service));
    EXPECT_TRUE(*store->existingIdentityForSSOIdentity(stays));
    EXPECT_FALSE(*store->existingIdentityForSSOIdentity(signedOut));
    // Without a service nobody can say who is signed in. Taken for a service without accounts,
    // null would make every identity look signed out.
    EXPECT_FALSE(store->scrubIdentitiesMissingFromSSOService(nullptr));
}

}  // namespace
}  // namespace dulm
