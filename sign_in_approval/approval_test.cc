#include <gtest/gtest.h>

#include "messages/sign_in_approval/device_risk_signals_full.proto.h"
#include "platform/storage/user_defaults.h"
#include "sign_in_approval/app_info.h"
#include "sign_in_approval/device_info.h"
#include "sign_in_approval/extension.h"
#include "sign_in_approval/prompts/notification_permission_manager.h"
#include "sign_in_approval/prompts/prompt_manager.h"
#include "sign_in_approval/prompts/prompt_store.h"
#include "sign_in_approval/prompts/state_machine.h"
#include "sign_in_approval/resources.h"
#include "sign_in_approval/secure_message/parser.h"
#include "simulator/services/approval_service.h"
#include "sso/testing/sso_world.h"

using namespace dulm;

namespace {

using Machine = VOBPromptStateMachine;
using Store = VOBCredentialStore;
using Transaction = std::shared_ptr<VOBTxRequest>;

Transaction transaction(const std::string& id, int notificationId = 1) {
    const auto request = make<VOBTxRequest>();
    request->setTxId(Data(id));
    request->setTxCreationTimeMillis(notificationId);
    request->txParams()->setType(VOBPromptType::GenericApproval);
    request->txParams()->setExpiryTimeMillis(uint64_t((Date::now() + 300).since1970() * 1000));
    request->txParams()->notification()->setNotificationId(notificationId);
    request->prompt()->setDetails("Is it you?");
    for (const char* text : {"Yes", "No"}) {
        const auto choice = make<VOBSelectorStrings>();
        choice->setText(text);
        request->prompt()->selectorsArray().add(choice);
    }
    return request;
}

/// Writes down what it is told to show.
struct RecordingTarget : VOBPromptStateMachineTarget {
    void initialPageForStateMachine(Machine&) override { told += "page "; }
    void firstApproveActionForStateMachine(Machine&) override { told += "again "; }
    void requireBiometricsActionForStateMachine(Machine&) override { told += "finger "; }
    void approveCompletedActionForStateMachine(Machine&) override { told += "approved "; }
    void mismatchedPinActionForStateMachine(Machine&) override { told += "mismatch "; }
    void abortApprovalActionForStateMachine(Machine&) override { told += "aborted "; }
    void denyCompletedActionForStateMachine(Machine&) override { told += "denied "; }
    void dismissActionForStateMachine(Machine&) override { told += "dismiss "; }
    std::string told;
};

/// A phone whose user has just signed in, and was enrolled for that.
struct Approval : testing::Test, SSOWorld {
    Approval() {
        signIn();
        run();
    }
    void push(const Dictionary& payload) {
        EXPECT_TRUE(extension->fetchAndSaveNotificationData(payload, {}));
        run();
    }
    void ask(const Transaction& request) { push(server->askForApproval(user, request)); }
    void check() {
        extension->updateKibronaEnrollments();
        run(11s);
    }
    VOBPromptStore& prompts() { return VOBPromptStore::promptStore(); }
    auto lastResponse() { return server->replies.at(server->replies.size() - 1)->txResponse(); }
    VOBEnrollment enrollment() { return Store::enrollmentForUserID(user.id).value(); }

    const services::User& user = services::sampleUser();
    services::ApprovalService* server = services.get<services::ApprovalService>().operator->();  // looked at only while the world rests
    std::shared_ptr<VOBSSOServiceExtension> extension = VOBSSOServiceExtension::extensionWithSSOService(service);
};

TEST_F(Approval, AnAccountIsEnrolledWhenItIsNewWhenItsTokenChangesAndAfterThirtyDays) {
    EXPECT_EQ(extension, VOBSSOServiceExtension::extensionWithSSOService(service));
    check();
    ASSERT_EQ(server->enrollments.size(), 1u);
    EXPECT_TRUE(enrollment().verified);
    EXPECT_EQ(server->enrollments[0].device->longDeviceId().size(), 16u);
    extension->setDeviceToken(Data(std::string("token")));
    run(30 * 24h - 1h);
    check();
    EXPECT_EQ(server->enrollments.size(), 2u);
    run(2h);
    check();
    std::vector<int64_t> reasons;
    for (const auto& one : server->enrollments) reasons.push_back(one.reason);
    EXPECT_EQ(reasons, (std::vector<int64_t>{7, 11, 2}));
    EXPECT_EQ(UIApplication::sharedApplication().backgroundTasks(), 0u);

    service->forgetIdentity(service->identityForUserID(user.id));
    run();
    EXPECT_FALSE(Store::enrollmentForUserID(user.id));
}

TEST_F(Approval, AFailedFinishIsTriedAgainAfterAMinuteAndAfterManyLater) {
    Store::removeAllEnrollments();
    server->misbehave({.times = 6, .status = 400, .path = "/sendolium/v1/enrollment/finish"});
    for (const double lifetime : {60, 60, 60, 60, 60, 21600}) {
        check();
        EXPECT_FALSE(enrollment().verified);
        EXPECT_EQ(enrollment().lifetime, lifetime);
        run(60s);
    }
    run(6h);
    check();
    EXPECT_TRUE(enrollment().verified);
}

TEST_F(Approval, AClockThatIsSetBackHoldsUpNoCheck) {
    check();
    engine.setWallClock(Date::now() - 3600);
    Store::removeAllEnrollments();
    check();
    EXPECT_TRUE(enrollment().verified);
}

TEST_F(Approval, TheScreenLocksAgeOutlivesAClockThatWasAhead) {
    Biometrics::current().hasFingerprint = true;
    for (const double correction : {86400, -86400, 0}) {
        engine.setWallClock(Date::now() + correction);
        check();
    }
    EXPECT_NEAR(extension->kibronaService->timeSinceScreenlockEnable(), 22, 0.1);
}

TEST_F(Approval, AGarbledSetupStoresNothingAndEndsTheCheck) {
    Store::removeAllEnrollments();
    server->misbehave({.kind = services::Fault::Garble});
    int ended = 0;
    extension->setExpectsDeviceToken(true);
    extension->updateKibronaEnrollmentsWithCompletion([&] { ended += 10; });
    extension->updateKibronaEnrollmentsWithCompletion([&] { ++ended; });
    extension->setExpectsDeviceToken(false);
    run();
    EXPECT_EQ(ended, 1);
    EXPECT_FALSE(Store::enrollmentForUserID(user.id));
}

TEST_F(Approval, ASetupThatTookMoreThanTwoMinutesStoresNothing) {
    for (const double secondsLost : {110, 120}) {
        Store::removeAllEnrollments();
        server->misbehave({.kind = services::Fault::Delay, .delay = 5s});
        extension->updateKibronaEnrollments();
        run(2s);
        engine.setWallClock(Date::now() + secondsLost);
        run(11s);
        EXPECT_EQ(Store::enrollmentForUserID(user.id).has_value(), secondsLost == 110);
    }
}

TEST_F(Approval, ActionsOfAnAccountTakeTurnsAndAForgottenEnrollmentIsDeleted) {
    std::vector<int64_t> codes;
    server->enrollments.clear();
    for (int round = 0; round < 2; ++round)
        extension->kibronaService->syncTransactionRequestsForUserID(user.id, [&](const NSError& error) { codes.push_back(error.code()); });
    run();
    EXPECT_EQ(codes, (std::vector<int64_t>{404, -3}));
    check();
    EXPECT_EQ(server->enrollments.size(), 1u);
}

TEST_F(Approval, ActionsThatFailAtOnceDoNotPileUpOnTheStack) {
    server->enrollments.clear();  // the first answer gets a 404, and the others then have no key
    const auto prompt = VOBPromptManager::promptsFromTransactionRequests({transaction("a")}, std::nullopt, user.id).at(0);
    std::vector<const void*> frames;
    for (int round = 0; round < 20; ++round)
        extension->kibronaService->respondToPrompt(prompt, make<VOBTxResponse>(),
                                                   [&](const NSError&) { frames.push_back(__builtin_frame_address(0)); });
    run();
    ASSERT_EQ(frames.size(), 20u);
    EXPECT_EQ(frames[1], frames[19]);
}

TEST_F(Approval, WhatIsListedAgainBeforeItsAnswerHasGoneOutIsNeitherShownNorAnsweredAgain) {
    const auto ping = transaction("ping");
    ping->txParams()->setType(VOBPromptType::TxSyncPing);
    const Dictionary payload = server->askForApproval(user, ping);
    extension->fetchAndSaveNotificationData(payload, {});
    push(payload);
    EXPECT_EQ(server->replies.size(), 1u);

    ask(transaction("id"));
    const auto machine = Machine::stateMachineWithPrompt(prompts().mostRecentPrompt(), extension->kibronaService);
    machine->start();
    server->misbehave({.kind = services::Fault::Delay, .delay = 2s});
    extension->fetchPromptForUserID(user.id, {});
    run(1s);
    machine->deny();
    run();
    EXPECT_EQ(lastResponse()->selection(), VOBSelection::RejectSelected);
    EXPECT_EQ(prompts().numberOfPrompts(), 0u);
}

TEST_F(Approval, PromptsWithoutAnIdDoNotAnswerForEachOther) {
    const auto both = VOBPromptManager::promptsFromTransactionRequests({transaction("", 1), transaction("", 2)}, std::nullopt, user.id);
    const auto first = Machine::stateMachineWithPrompt(both.at(0), extension->kibronaService);
    Machine::stateMachineWithPrompt(both.at(1), extension->kibronaService)->dismiss();
    run();
    EXPECT_FALSE(first->isFinished());
    EXPECT_EQ(server->replies.at(0)->txRequest()->txCreationTimeMillis(), 2);
}

TEST_F(Approval, APromptThatWaitsForTheUserIsReportedAsSeenAndItsAnswerTellsTheScreenLocksAge) {
    Biometrics::current().hasFingerprint = true;
    const Date firstSeen = Date::now();
    check();
    check();
    const auto request = transaction("id");
    request->txParams()->setTriggersArray({VOBTriggerType::AuthIntentTrigger});
    request->txParams()->setForceUnlockMillis(0);
    ask(request);
    const auto approvals = extension->kibronaService;
    EXPECT_FALSE(approvals->pendingPromptWithIsUserInitiated(false));
    const auto prompt = approvals->pendingPromptWithIsUserInitiated(true);
    ASSERT_TRUE(prompt);
    approvals->logDisplayOfUserInitiatedPrompt(prompt, {});
    run();
    EXPECT_EQ(server->syncs.back()->txId(), prompt->txId());
    EXPECT_EQ(server->syncs.back()->trigger(), VOBTriggerType::AuthIntentTrigger);
    EXPECT_FALSE(server->syncs.back()->hzvDeviceInfoUpdate()->oauthToken().empty());

    const double age = Date::now() - firstSeen;
    const auto machine = Machine::stateMachineWithPrompt(prompt, approvals);
    machine->start();
    machine->approve();
    machine->passBiometricAuthentication();
    run();
    EXPECT_NEAR(double(lastResponse()->screenlockState()->screenlockSettingsAgeMillis()), age * 1000, 1);
    Biometrics::current().hasFingerprint = false;
    check();
    EXPECT_EQ(approvals->timeSinceScreenlockEnable(), 0);
}

TEST_F(Approval, EachWayThroughAPromptSendsOneAnswer) {
    using enum VOBSelection;
    const struct {
        VOBSelectorType type;
        bool needsFinger;
        std::string events;
        VOBSelection selection;
        size_t uiEvents;
        std::string told;
    } ways[] = {
        {VOBSelectorType::Button, false, "saa", ApproveSelected, 1, "page approved dismiss "},
        {VOBSelectorType::Button, false, "sd", RejectSelected, 1, "page denied "},
        {VOBSelectorType::Button, false, "a", NoResponseSelected, 0, "dismiss "},
        {VOBSelectorType::Button, false, "s", Expired, 0, "page dismiss "},
        {VOBSelectorType::Button, true, "saf", ApproveSelected, 1, "page finger approved "},
        {VOBSelectorType::Button, true, "saaa", Expired, 0, "page finger finger finger dismiss "},
        {VOBSelectorType::Button, true, "sac", Dismissed, 1, "page finger dismiss "},
        {VOBSelectorType::DoubleConfirm, false, "saa", ApproveSelected, 2, "page again approved "},
        {VOBSelectorType::DoubleConfirm, false, "sad", ApproveAborted, 2, "page again aborted "},
        {VOBSelectorType::PairingPin, false, "sa7", ApproveSelected, 2, "page again approved "},
        {VOBSelectorType::PairingPin, false, "sa8", ApproveMismatched, 2, "page again mismatch "},
        {VOBSelectorType::PairingPin, false, "saa", NoResponseSelected, 1, "page again dismiss "},
        {VOBSelectorType::PairingPin, true, "saua", NoResponseSelected, 1, "page finger again dismiss "},
        {VOBSelectorType::DoubleConfirm, false, "sab", ApproveAborted, 2, "page again aborted "},
        {VOBSelectorType::Button, false, "b", Dismissed, 1, ""},
        {VOBSelectorType::Button, false, "sn", UnsupportedRequest, 0, "page dismiss "},
    };
    const std::map<char, void (Machine::*)()> events{{'s', &Machine::start},
                                                     {'a', &Machine::approve},
                                                     {'d', &Machine::deny},
                                                     {'b', &Machine::dismiss},
                                                     {'n', &Machine::notSupported},
                                                     {'u', &Machine::biometricsUnavailable},
                                                     {'f', &Machine::passBiometricAuthentication},
                                                     {'c', &Machine::cancelBiometricAuthenticaion}};
    for (const auto& way : ways) {
        SCOPED_TRACE(way.events);
        server->replies.clear();
        const auto request = transaction("id");
        const auto selector = make<VOBSelectorDescriptor>();
        selector->setType(way.type);
        selector->setPairingPinNumbersArray({7, 8});
        request->txParams()->prompt()->selectorsArray().add(selector);
        if (way.needsFinger) request->txParams()->setForceUnlockMillis(0);
        ask(request);
        const auto prompt = extension->kibronaService->pendingPromptWithIsUserInitiated(false);
        ASSERT_TRUE(prompt);
        const auto machine = Machine::stateMachineWithPrompt(prompt, extension->kibronaService);
        const auto target = std::make_shared<RecordingTarget>();
        machine->target = target;
        for (const char event : way.events) {
            if (events.contains(event))
                (*machine.*events.at(event))();
            else
                machine->enterPin(event - '0');
        }
        run(6min);
        ASSERT_EQ(server->replies.size(), 1u);
        EXPECT_EQ(lastResponse()->selection(), way.selection);
        EXPECT_EQ(lastResponse()->uiEventsArray().size(), way.uiEvents);
        EXPECT_EQ(target->told, way.told);
        EXPECT_EQ(prompts().numberOfPrompts() + Machine::countOfCachedStateMachines(), 0u);
    }
}

TEST_F(Approval, PromptsThatNobodySeesAreAnsweredToo) {
    const auto tooNew = transaction("new");
    tooNew->setMinRequiredVersion(2);
    ask(tooNew);
    EXPECT_EQ(lastResponse()->selection(), VOBSelection::UnsupportedRequest);
    ask(transaction("first"));
    const auto endless = transaction("second");
    endless->txParams()->setExpiryTimeMillis(UINT64_MAX);
    ask(endless);
    EXPECT_EQ(lastResponse()->uiEventsArray()[0]->action(), VOBUiEvent_UiAction::DismissByReplacement);
    EXPECT_EQ(prompts().numberOfPrompts(), 1u);
    push(server->cancel(user, Data(std::string("seconds"))));
    EXPECT_EQ(prompts().numberOfPrompts(), 1u);
    push(server->cancel(user, Data(std::string("sec"))));
    EXPECT_EQ(lastResponse()->uiEventsArray()[0]->action(), VOBUiEvent_UiAction::DismissByRemote);
    EXPECT_EQ(server->replies.size(), 3u);
    EXPECT_EQ(prompts().numberOfPrompts(), 0u);
}

TEST_F(Approval, BannersComeInTheBackgroundAndGoWithTheirPrompts) {
    auto& banners = UserNotifications::current();
    banners.registerUserNotificationSettings(UIUserNotificationTypeAlert);
    UIApplication::sharedApplication().finishLaunching(true);
    run();
    Dictionary alerting = server->askForApproval(user, transaction("a", 0));
    alerting.insert({{"aps", Dictionary{{"alert", Dictionary{{"body", "x"}}}}}, {"sid", "1f"}});
    push(alerting);
    EXPECT_EQ(server->syncs.back()->sessionHash(), 31u);
    EXPECT_TRUE(banners.presented.get().empty());
    for (int number = 1; number <= 12; ++number) ask(transaction(format("id%02d", number), number));
    EXPECT_EQ(prompts().mostRecentPrompt()->txId().string(), "id12");
    ASSERT_EQ(banners.presented.get().size(), 10u);
    EXPECT_EQ(banners.presented.get()[0]->alertBody, "Is it you?");
    run(6min);
    EXPECT_TRUE(banners.presented.get().empty());
}

TEST_F(Approval, APromptThatExpiredWhileNothingRanIsForgottenWithTheNextLook) {
    ask(transaction("id"));
    extension = nullptr;
    relaunch();
    run(6min);
    extension = VOBSSOServiceExtension::extensionWithSSOService(service);
    const auto isStored = [] { return NSUserDefaults::standardUserDefaults().dataForKey("VOBPrompts").has_value(); };
    EXPECT_TRUE(isStored());
    UIApplication::sharedApplication().finishLaunching(true);
    UIApplication::sharedApplication().enterForeground();
    run();
    EXPECT_FALSE(isStored());
}

TEST_F(Approval, ExpiryIsOnThePhonesClock) {
    const auto lifeWith = [](std::optional<Date> serverTime) {
        return VOBPromptManager::promptsFromTransactionRequests({transaction("a")}, serverTime, "u").at(0)->expiryDate.sinceNow();
    };
    EXPECT_NEAR(lifeWith(Date::now() - 100), 400, 0.01);
    EXPECT_NEAR(lifeWith(std::nullopt), 300, 0.01);
}

TEST_F(Approval, ForeignPushesAndKeyHandlesAreRefused) {
    for (const Dictionary& payload : {Dictionary(), Dictionary{{"keyhandle", "AAA"}}, Dictionary{{"secmsg", 5}}})
        EXPECT_FALSE(extension->fetchAndSaveNotificationData(payload, {}));
    Value handle;
    const std::string name = VOBKeychain::kibronaServiceNameForKey("devicePubKey");
    SecItemCopyMatching({{kSecClass, kSecClassGenericPassword}, {kSecAttrService, name}, {kSecReturnPersistentRef, true}}, &handle);
    ASSERT_TRUE(handle.getIf<Data>());
    const auto open = [](const std::string& key, const Data& keyHandle, int version) {
        return VOBProtocolManager::payloadFromServerMessage(services::sealing::seal({THZVType::TxPing, {}}, key, keyHandle, version));
    };
    const std::string masterKey = server->enrollments.at(0).masterKey;
    EXPECT_EQ(open(VOBKeychain::kibronaDataForKey("devicePubKey")->string(), *handle.getIf<Data>(), 1).error().code(), -3);
    EXPECT_EQ(open("another", enrollment().keyHandle, 1).error().code(), -4);
    EXPECT_EQ(open(masterKey, enrollment().keyHandle, 2).error().code(), -4);
    EXPECT_TRUE(open(masterKey, enrollment().keyHandle, 0));
}

TEST_F(Approval, OfflineCodesAreTheServicesAndAdvance) {
    const auto& known = server->enrollments.at(0);
    const int64_t counter = known.device->counter();
    EXPECT_EQ(extension->offlineOTPForUserID(user.id), services::sealing::offlineCode(known.masterKey, counter, ""));
    EXPECT_EQ(extension->appSpecificOTPForUserID(user.id, "app"), services::sealing::offlineCode(known.masterKey, counter + 1, "app"));
    EXPECT_FALSE(extension->offlineOTPForUserID("stranger"));
}

TEST_F(Approval, TheStoreLimitsAndPrunesEnrollmentsAndReplacesABrokenKeyPair) {
    const Data first = enrollment().keyHandle;
    Data newest;
    for (int round = 0; round < 21; ++round) {
        newest = Store::enrollmentAddedForUserID(user.id, Store::masterKeyForKeyHandle(first), 60)->keyHandle;
        run(1s);
    }
    Store::deleteKeysForUserID("stranger", newest);
    EXPECT_EQ(Store::sortedEnrollmentsForUserID(user.id).size(), 20u);
    EXPECT_EQ(enrollment().keyHandle, first);
    Store::deleteKeysForUserID(user.id, newest);
    EXPECT_EQ(Store::sortedEnrollmentsForUserID(user.id).size(), 2u);
    EXPECT_EQ(enrollment().keyHandle, newest);

    auto odd = enrollment();
    odd.creationDate = Date::now() + 120;
    odd.counter = INT64_MAX;
    Store::incrementEnrollmentCounter(odd);
    EXPECT_NEAR(enrollment().created().sinceNow(), -0.5, 0.01);
    EXPECT_EQ(enrollment().counter, 0);

    const Data before = extension->hqd_publicKey()->keyData();
    EXPECT_EQ(extension->hqd_publicKey()->keyData(), before);
    EXPECT_TRUE(VOBKeychain::setKibronaData(before, "deviceKey"));
    const auto message = extension->hqd_signedCleartextMessageFromPublicMetadata({}, before);
    EXPECT_NE(extension->hqd_publicKey()->keyData(), before);
    EXPECT_TRUE(SMParser::parseCleartextMessage(*message, extension->hqd_publicKey(), SMSGSigScheme::EcdsaP256Sha256, before));
}

TEST_F(Approval, AKeyPairThatCannotBeReadForAMomentIsNotReplaced) {
    const Data before = extension->hqd_publicKey()->keyData();
    static std::string folder;
    folder = std::exchange(Keychain::keychain().folder, "/dev/null/locked");
    setComplaintListener([](const std::string&) { Keychain::keychain().folder = folder; });  // the next look at it works
    EXPECT_FALSE(extension->hqd_publicKey());
    EXPECT_EQ(extension->hqd_publicKey()->keyData(), before);
}

TEST_F(Approval, PermissionIsAskedForWithEveryFifthPromptThreeTimes) {
    struct Willing : VOBNotificationPermissionManagerDelegate {
        bool notificationPermissionManagerShouldAsk(VOBNotificationPermissionManager&) override { return true; }
    };
    const auto willing = std::make_shared<Willing>();
    const auto manager = make<VOBNotificationPermissionManager>();
    manager->delegate = willing;
    std::string asked;
    while (asked.size() < 17) asked += manager->tryToAskNotificationPermission() ? '?' : '.';
    EXPECT_EQ(asked, "?....?....?......");
}

TEST_F(Approval, VersionsBecomeCodesAndTextsAreFound) {
    EXPECT_EQ(VOBDeviceInfo::versionCodeFromVersionString("9.3.2"), 9'0003'0002'0000);
    EXPECT_EQ(VOBDeviceInfo::versionCodeFromVersionString("12345.6"), 2345'0006'0000'0000);
    EXPECT_EQ(VOBResources::resources().stringForID(VOBStringID::SecuritySectionTitle), "Security");
    VOBResources::resources().setBundleName("Missing");
    EXPECT_EQ(VOBResources::resources().stringForID(VOBStringID::SecuritySectionTitle), "KibronaSecuritySectionTitle");
}

}  // namespace
