/*
 * Drives the selector, the manager and the details screen by taps in a simulated window, then
 * compares the visible rows and the calls their owner received. The fixture signs in two users,
 * and show() puts a screen on a navigation controller and lets time pass so that pending work can
 * settle. Rows are compared as one string per screen, and delegate calls as a list of short
 * phrases in Owner::said, so the order of calls is checked too. Owner also steers the outcome: it
 * can turn down a switch, refuse an identity or hold back the end of a removal.
 */
#include <gmock/gmock.h>

#include "sso/screens/account_details_view_controller.h"
#include "sso/screens/account_manager_view_controller.h"
#include "sso/screens/testing/screens_world.h"
#include "ui/kit/dialogs/modal_window_controller.h"
#include "ui/kit/navigation/navigation_controller.h"

namespace dulm {
namespace {

using services::sampleUser;
using services::secondUser;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr const char *ada = "ada.sample@zirpo.test", *ben = "ben@example.test";
constexpr const char *add = "Add another account", *manage = "Manage accounts";

/// Does what it is told to, and writes down what the selector says.
struct Owner : NSObject, SSOAccountSelectorDelegate {
    // Null is a regular value here: the selector passes it when the user goes on without an
    // account.
    static std::string nameOf(const SSOIdentity::Ref& identity) { return identity ? identity->userEmail() : "nobody"; }
    // Each name brings its own leading space, so two old identities and one new one read "from a b
    // to a", and an empty list adds nothing after "from" or "to".
    static std::string namesOf(const SSOIdentities& identities) {
        std::string names;
        for (auto& one : identities) names += " " + nameOf(one);
        return names;
    }
    void accountSelectorAddAccountButtonDidTap(Selector&, const NSIndexPath&) override { said.push_back("add"); }
    // The completion runs inside the call, so a switch that is turned down has already been undone
    // when the tap returns.
    void accountSelectorDidSwitchFromIdentity(Selector&, const SSOIdentity::Ref& from, const SSOIdentity::Ref& to,
                                              std::function<void(bool)> completion) override {
        said.push_back(nameOf(from) + " to " + nameOf(to));
        completion(switches);
    }
    void accountSelectorDidSwitchFromIdentities(Selector&, const SSOIdentities& from, const SSOIdentities& to) override {
        said.push_back("from" + namesOf(from) + " to" + namesOf(to));
    }
    // Keeps the callback instead of calling it, so a test decides when the removal ends and with
    // what error. Until then the selector treats the removal as under way.
    void accountSelectorRemoveIdentity(Selector&, const SSOIdentity::Ref& identity, ErrorCallback callback) override {
        said.push_back("remove " + nameOf(identity));
        removal = std::move(callback);
    }
    // Answers at once for each identity. Only the refused one gets an annotation, so the text "Not
    // you" on screen proves that the verdict reached its row.
    void accountSelectorFilterIdentity(Selector*, const SSOIdentity::Ref& identity, const SSOProfile&,
                                       SSOFilterCallback callback) override {
        const bool refuses = nameOf(identity) == refused;
        callback(identity, refuses ? SSOFilterVerdictNotSelectable : SSOFilterVerdictAllowed, "", refuses ? "Not you" : "");
    }
    void accountSelectorDidCancelWithIdentity(Selector&, const SSOIdentity::Ref& signedIn) override {
        said.push_back("cancel " + nameOf(signedIn));
    }
    void accountSelectorWillDismissWithSelectedIdentity(Selector&, const SSOIdentity::Ref&) override { said.push_back("dismiss"); }
    void accountSelectorDidCancelIdentityRemoval(Selector&) override { said.push_back("keep"); }
    // The selector only builds the alert and leaves showing it to its delegate; without this line
    // the confirmation would never appear.
    void accountSelectorShowAlertView(Selector&, const FUEAlertView::Ref& alert) override { alert->show(); }
    void accountSelectorManageAccountButtonDidTap(Selector&) override { said.push_back("manage"); }

    std::vector<std::string> said;
    bool switches = true;
    std::string refused;
    ErrorCallback removal;
};

// Ada signs in before Ben, and the tests expect the rows in that order, with Ada at row 0 and Ben
// at row 1.
struct AccountLists : testing::Test, SSOScreensWorld {
    AccountLists() {
        adasIdentity = signIn(sampleUser());
        signIn(secondUser());
    }
    using Selector = SSOAccountSelectorViewController;
    // Sign-in is required by default, which leaves out the row for going on without an account;
    // tests that want it set requiresSignIn to false.
    Selector::Setup setup() { return {.service = service, .delegate = owner, .requiresSignIn = true}; }
    template <class Screen>
    std::shared_ptr<Screen> show(const std::shared_ptr<Screen>& screen) {
        window->setRootViewController(make<FUENavigationController>(screen));
        run(2s);
        return screen;
    }
    /// "a b | c": the rows, section by section; what is selected has a star.
    static std::string rowsOf(BWLCollectionViewController& screen) {
        std::string rows;
        for (size_t section = 0; section < screen.model()->numberOfSections(); ++section) {
            if (section) rows += " | ";
            for (size_t item = 0; item < screen.model()->numberOfItemsInSection(section); ++item) {
                const auto object = screen.model()->itemAtIndexPath(NSIndexPath::forRow(item, section));
                const auto identity = std::dynamic_pointer_cast<SSOIdentityContentViewObject>(object);
                const auto chosen = std::dynamic_pointer_cast<SSOAccountSelectorIdentityContentViewObject>(object);
                if (item) rows += ", ";
                // Identity rows are written as their email, other rows as their title. Only the
                // selector's own row type can carry a star, so rows of another identity type come
                // out plain.
                rows += (identity ? identity->identity->userEmail() : titleOfCellObject(*object)) + (chosen && chosen->selected ? "*" : "");
            }
        }
        return rows;
    }
    std::string rowOf(const std::string& email) {
        return service->identityForUserID(services::findUser(email)->id)->userFullName() + ", " + email;
    }
    bool tapRow(const std::string& email) { return tap(rowOf(email)); }

    SSOIdentity::Ref adasIdentity;
    const std::shared_ptr<Owner> owner = make<Owner>();
};

TEST_F(AccountLists, TheSelectorOffersWhatItsApplicationWants) {
    const auto both = format("%@*, %@", ada, ben);
    EXPECT_EQ(rowsOf(*show(make<Selector>(setup(), adasIdentity))), format("%@, %@", both, add));

    auto free = setup();
    free.requiresSignIn = false;
    EXPECT_EQ(rowsOf(*show(make<Selector>(free, adasIdentity))), format("%@, %@ | Use Dulm without an account", both, add));

    // In a bottom sheet the action rows form a section of their own, and managing accounts becomes
    // a row there.
    auto sheet = setup();
    sheet.appearance = SSOAccountSelectorAppearanceBottomSheet;
    EXPECT_EQ(rowsOf(*show(make<Selector>(sheet, adasIdentity))), format("%@ | %@, %@", both, add, manage));
}

TEST_F(AccountLists, ATapSwitchesOrCloses) {
    const auto selector = show(make<Selector>(setup(), adasIdentity));
    // The refused switch has to come first: the next tap on Ada reports a cancel only if she was
    // put back as the signed-in identity. Had Ben stayed, it would report "ben to ada".
    owner->switches = false;
    EXPECT_TRUE(tapRow(ben));
    EXPECT_EQ(selector->signedInIdentity(), adasIdentity);
    EXPECT_TRUE(tapRow(ada));
    EXPECT_TRUE(tap(add));
    EXPECT_THAT(owner->said, ElementsAre(format("%@ to %@", ada, ben), format("cancel %@", ada), "add"));
}

TEST_F(AccountLists, WhomTheApplicationRefusesCannotBeChosen) {
    owner->refused = ben;
    show(make<Selector>(setup(), adasIdentity));
    // The tap does land on the row, but accountDidSelect drops it because the identity can't be
    // selected, so the delegate hears nothing.
    EXPECT_TRUE(tapRow(ben));
    EXPECT_THAT(owner->said, IsEmpty());
    EXPECT_TRUE(user.find("Not you"));
}

TEST_F(AccountLists, AProfileThatArrivesUnderTheFingerTakesNoTapAway) {
    // Answers take 2 s and the press below lasts 5 s, so the name arrives while the row is held.
    // The row is therefore looked up by its unnamed label first and by its full name afterwards.
    network->on("http", [this](const ServerRequest& request) {
        ServerAnswer answer = services.answer(request);
        answer.delay = 2s;
        return answer;
    });
    show(make<Selector>(setup(), adasIdentity));
    const auto row = user.find(format("%@, %@", ssoText(SSOStringID::UnnamedAccount), ben));
    ASSERT_TRUE(row);
    user.press(User::middleOf(*row), 5s);
    EXPECT_THAT(owner->said, ElementsAre(format("%@ to %@", ada, ben)));
    EXPECT_TRUE(user.find(rowOf(ben)));
}

TEST_F(AccountLists, SeveralAreChosenWithSwitches) {
    const auto selector = show(Selector::forMultipleSelection(setup(), {adasIdentity}));
    // The choice starts as Ada, grows to Ada and Ben, then shrinks to Ben. Nothing is reported on
    // the way; Close hands over the opening list and the final one together.
    EXPECT_TRUE(tapRow(ben));
    EXPECT_EQ(selector->selectedIdentities().size(), 2u);
    EXPECT_TRUE(tapRow(ada));
    EXPECT_TRUE(tap("Close"));
    EXPECT_THAT(owner->said, ElementsAre(format("from %@ to %@", ada, ben)));
}

TEST_F(AccountLists, WhomAnotherApplicationRemovesIsNoLongerChosen) {
    const auto bensIdentity = service->identityForUserID(secondUser().id);
    show(Selector::forMultipleSelection(setup(), {adasIdentity, bensIdentity}));
    const auto other = anotherService();
    other->forgetIdentity(other->identityForUserID(secondUser().id));
    run(5s);
    EXPECT_TRUE(tap("Close"));
    // The removed identity leaves only the current choice. The opening list is kept as it was
    // given, so Ben still appears after "from".
    EXPECT_THAT(owner->said, ElementsAre(format("from %@ %@ to %@", ada, ben, ada)));
}

TEST_F(AccountLists, RemovingLeavesOnlyIdentitiesUntilItIsOver) {
    auto free = setup();
    free.requiresSignIn = false;
    const auto selector = show(make<Selector>(free, adasIdentity));
    const std::string before = rowsOf(*selector);
    EXPECT_TRUE(tap("Manage"));
    EXPECT_EQ(rowsOf(*selector), format("%@*, %@", ada, ben));
    EXPECT_TRUE(selector->navigationItem()->hidesBackButton);
    EXPECT_TRUE(tap(format("Remove Ben Second, %@", ben)));
    EXPECT_TRUE(tap("Cancel"));
    EXPECT_FALSE(selector->navigationItem()->hidesBackButton);
    EXPECT_EQ(rowsOf(*selector), before);
    // Entering and leaving remove mode without starting a removal tells the delegate neither
    // "remove" nor "keep".
    EXPECT_THAT(owner->said, IsEmpty());

    EXPECT_TRUE(tap("Manage"));
    // The cell is looked up anew on each call, since the list may have replaced it. The unchecked
    // casts hold because row 1 of section 0 is Ben's identity row.
    const auto removeButtonOfBen = [&] {
        const auto cell = selector->collectionView()->cellForItemAtIndexPath(NSIndexPath::forRow(1, 0));
        const auto hosted = std::static_pointer_cast<BWLCollectionViewCell>(cell)->hostedView();
        return std::static_pointer_cast<SSOAccountSelectorIdentityContentView>(hosted)->removeButton();
    };
    user.tap(*removeButtonOfBen());
    run(1s);
    const auto confirm = [&] { return FUEModalWindowController::sharedController().modalViewStack(); };
    ASSERT_EQ(confirm().size(), 1u);
    EXPECT_TRUE(tap("Remove"));
    run(1s);
    EXPECT_THAT(owner->said, ElementsAre(format("remove %@", ben)));
    EXPECT_TRUE(user.find("Removing account…"));
    // With an error the shield goes, but remove mode stays, so the action rows don't come back.
    owner->removal(NSError(NSURLErrorDomain, NSURLErrorTimedOut));
    EXPECT_FALSE(user.find("Removing account…"));
    EXPECT_EQ(rowsOf(*selector), format("%@*, %@", ada, ben)) << "a removal that failed ends nothing";

    // Does by hand what a delegate's removal would do. The list change refreshes the rows while
    // remove mode is still on, so Ada stands alone; the success passed below then ends the mode
    // and brings the action rows back.
    service->forgetIdentity(service->identityForUserID(secondUser().id));
    run();
    EXPECT_EQ(rowsOf(*selector), format("%@*", ada));
    owner->removal({});
    EXPECT_EQ(rowsOf(*selector), format("%@*, %@ | Use Dulm without an account", ada, add));
}

TEST_F(AccountLists, TheManagerRemovesAnAccountAndFollows) {
    const auto manager = show(make<SSOAccountManagerViewController>(service));
    EXPECT_EQ(manager->title(), "Manage Accounts");
    EXPECT_TRUE(tapRow(ben));
    EXPECT_TRUE(tap(kSSOAccessibilityIdentifierRemoveAccountButton));
    // The network goes before the removal is confirmed, so the test shows that the account leaves
    // the list without a server answer and that the manager is on top again.
    setOffline(true);
    EXPECT_TRUE(tap("Remove"));
    run(5s);
    EXPECT_EQ(rowsOf(*manager), format("%@, %@", ada, add));
    EXPECT_EQ(manager->navigationController()->topViewController(), manager);
}

TEST_F(AccountLists, AnExtensionWithoutRowsTakesNoSection) {
    struct Extension : SSOAccountManagerExtension {
        explicit Extension(std::vector<std::string> titles) : titles(std::move(titles)) {}
        size_t numberOfRowsForExtensionHost(Host&) override { return titles.size(); }
        Row contentViewObjectForExtensionHost(Host&, size_t row) override { return make<FUETextContentViewObject>(titles[row]); }
        Action actionForExtensionHost(Host&, size_t) override {
            // The action captures the extension by plain pointer, so the extension must outlive
            // the screen's use of it; the test holds both extensions itself.
            return [this](const Row& row, Host& host) { tapped = row->title + " of " + host.currentIdentity()->userEmail(); };
        }
        const std::vector<std::string> titles;
        std::string tapped;
    };
    // The first extension has no rows. If it still took a section, the expected string would begin
    // with " | ".
    const auto none = std::make_shared<Extension>(std::vector<std::string>()),
               some = std::make_shared<Extension>(std::vector<std::string>{"Colour"});
    const auto details =
        show(make<SSOAccountDetailsViewController>(service, adasIdentity, SSOAccountDetailsViewController::Extensions{none, some}));
    EXPECT_EQ(rowsOf(*details), "Colour | Remove account");
    EXPECT_TRUE(tap("Colour"));
    EXPECT_EQ(some->tapped, format("Colour of %@", ada));
}

}  // namespace
}  // namespace dulm
