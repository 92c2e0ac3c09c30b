/*
 * Runs pushes and pops in a NavigationWorld and checks what a transition carries, whom it tells
 * and what it leaves behind. Screens and travelling views write their callbacks into one shared
 * list, so a test can compare the whole order at once. One test uses the plain transition and one
 * the default slide. The other two let an interactor that is none of the kit's gestures lead the
 * change, and look at what remains after a cancel or a finish.
 */
#include "ui/kit/navigation/transitions/transition.h"

#include <gtest/gtest.h>

#include "ui/kit/navigation/testing/navigation_world.h"

namespace dulm {
namespace {

using Calls = std::vector<std::string>;

struct Traveller : UIView, FUETransitioningView, FUETransitioningViewCopying {
    Traveller(const CGRect& frame, Calls& calls) : UIView(frame), calls(calls) {}
    // The copy logs to the same list as its original and takes over its frame, from which the
    // journey starts.
    std::shared_ptr<UIView> transitioningCopy() override { return make<Traveller>(frame(), calls); }
    void prepareTransition(FUETransition&) override { calls.push_back("copy prepares"); }
    void performTransition(FUETransition&) override { calls.push_back("copy performs"); }
    void transitionDidComplete(FUETransition&, bool) override { calls.push_back("copy completes"); }
    void transitionDidStartForCopiedTransitioningView(FUETransition&, UIView&) override { calls.push_back("original hears start"); }
    void transitionDidCompleteForCopiedTransitioningView(FUETransition&, bool, UIView&) override { calls.push_back("original hears end"); }
    Calls& calls;
};

/// Lends and takes a photo, and names three more keys of which none can travel.
struct Participant : TestScreen, FUETransitioning {
    Participant(const std::string& name, Calls& calls) : TestScreen(name), calls(calls) { scroll->addSubview(photo); }
    void note(const std::string& what) { calls.push_back(title() + " " + what); }
    void willBeginTransition(FUETransition&, UIViewController*) override { note("will begin"); }
    void didEndTransition(FUETransition&, UIViewController*) override { note("did end"); }
    // Of these, mine and the title key are missing from the incoming list below, while homeless is
    // in it but gets no layout.
    Keys outgoingTransitioningViewKeysForTransition(FUETransition&) override { return {"photo", "homeless", "mine", titleKey}; }
    Keys incomingTransitioningViewKeysForTransition(FUETransition&) override { return {"photo", "homeless"}; }
    std::shared_ptr<UIView> outgoingTransitioningViewForKey(const std::string& key, FUETransition&) override {
        return key == titleKey ? make<UILabel>() : photo;
    }
    std::optional<FUETransitioningViewLayout> incomingTransitioningViewLayoutForKey(const std::string& key, FUETransition&, UIView&,
                                                                                    const CGRect&) override {
        if (key == "homeless") return {};
        return FUETransitioningViewLayout{scroll, {0, 0, 100, 100}, {150, 250}};
    }
    void transitionWillAddTransitioningView(FUETransition&, UIView& copy, const std::string& key) override {
        // Held strongly, so that a test can still look at the copy after it has been removed.
        arriving = strong(&copy);
        note("will add " + key);
    }
    void transitionDidAddTransitioningView(FUETransition&, UIView&, const std::string&) override { note("did add"); }
    void transitionWillRemoveTransitioningView(FUETransition&, UIView&, const std::string&) override { note("will remove"); }
    void transitionDidRemoveTransitioningView(FUETransition&, UIView&, const std::string&) override { note("did remove"); }
    bool transitionShouldReparentTransitioningView(FUETransition&, UIView&, const std::string&) override { return keepsCopy; }

    const std::string titleKey = kFUETransitionNavHeaderTitleKey;
    Calls& calls;
    // Has to stay below calls: members are initialised in the order of their declaration, and this
    // initialiser passes calls on.
    const std::shared_ptr<UIView> photo = make<Traveller>(CGRect(40, 40, 20, 20), calls);
    std::shared_ptr<UIView> arriving;
    bool keepsCopy = false;
};

void usePlainTransitions(FUENavigationController& navigation) {
    navigation.transitionController()->registerAnimatedTransitioningProvider([](auto&, auto&, auto&, auto operation, auto&) {
        // As the header component is included, the controller gives no separate header animator
        // and this one transition handles both.
        return make<FUETransition>(FUETransitionComponentView | FUETransitionComponentHeader, operation);
    });
}

TEST(KitTransition, CarriesAViewAcrossAndTellsEverybodyInOrder) {
    for (const bool keepsCopy : {false, true}) {
        Calls calls;
        NavigationWorld world;
        world.show(make<Participant>("a", calls));
        usePlainTransitions(*world.navigation);
        const auto next = make<Participant>("b", calls);
        next->keepsCopy = keepsCopy;
        calls.clear();
        world.navigation->pushViewController(next, true);
        world.run(150ms);
        const CGPoint halfway = next->arriving->layer()->presentationLayer()->position();
        // The photo's frame of (40, 40, 20, 20) puts its centre at (50, 50), and the layout sends
        // it to (150, 250). Midway lies (100, 150) in the scroll view's terms; the copy travels in
        // the container, so y is not a plain 150 here.
        EXPECT_NEAR(halfway.x, 100, 1);
        EXPECT_NEAR(halfway.y, 76 + 150, 1);
        world.settle();
        // Before the animation the side that comes is told first, afterwards the side that leaves.
        // Each view callback appears once, as photo is the only key that travels.
        EXPECT_EQ(calls,
                  (Calls{"a will begin", "b will begin", "copy prepares", "original hears start", "b will add photo", "a will remove",
                         "copy performs", "a did remove", "b did add", "copy completes", "original hears end", "a did end", "b did end"}));
        EXPECT_EQ(next->arriving->superview(), keepsCopy ? next->scroll : nullptr);
        // Bounds of 100 by 100 around the centre (150, 250) put the origin at (100, 200).
        if (keepsCopy) { EXPECT_EQ(next->arriving->frame(), CGRect(100, 200, 100, 100)); }
    }
}

TEST(KitTransition, TheSlideCarriesNothing) {
    Calls calls;
    NavigationWorld world;
    world.show(make<Participant>("a", calls));
    calls.clear();
    world.navigation->pushViewController(make<Participant>("b", calls), true);
    world.settle();
    // No provider is registered, so the controller picks the horizontal slide. Both screens still
    // name photo, yet no copy appears in the log.
    EXPECT_EQ(calls, (Calls{"a will begin", "b will begin", "a did end", "b did end"}));
}

struct ForeignLeader : UIPercentDrivenInteractiveTransition, UINavigationControllerDelegate {
    UITransitionInteractor navigationControllerInteractionControllerForAnimationController(UINavigationController&,
                                                                                           const UITransitionAnimator&) override {
        return strong(this);
    }
};

TEST(KitTransition, AScreenThatDidNotComeKeepsNoCopy) {
    Calls calls;
    NavigationWorld world;
    const auto lower = make<Participant>("a", calls);
    // After a finished pop this screen would keep the copy, so its absence at the end comes from
    // the cancel.
    lower->keepsCopy = true;
    world.show(lower);
    usePlainTransitions(*world.navigation);
    world.navigation->pushViewController(make<Participant>("b", calls), false);
    world.settle();
    const size_t before = lower->scroll->subviews().size();
    const auto leader = make<ForeignLeader>();
    world.navigation->setDelegate(leader);
    world.navigation->popViewControllerAnimated(true);
    world.settle();
    // Makes sure that a copy was under way; without one the count at the end would match for the
    // wrong reason.
    ASSERT_TRUE(lower->arriving);
    leader->updateInteractiveTransition(0.5);
    leader->cancelInteractiveTransition();
    world.settle();
    EXPECT_EQ(world.stack(), "ab");
    EXPECT_EQ(lower->scroll->subviews().size(), before);
}

TEST(KitTransition, CleansUpAfterALeaderOfAnotherKind) {
    NavigationWorld world;
    world.show(make<TestScreen>("a"));
    const auto leader = make<ForeignLeader>();
    world.navigation->setDelegate(leader);
    // The cancelled pass comes first because it leaves a alone on the stack, so that both passes
    // push from the same start.
    for (const bool finishes : {false, true}) {
        world.push("b");
        leader->updateInteractiveTransition(0.5);
        if (finishes)
            leader->finishInteractiveTransition();
        else
            leader->cancelInteractiveTransition();
        world.settle();
        EXPECT_EQ(world.stack(), finishes ? "ab" : "a");
        // Neither outcome may leave the other screen's header behind.
        EXPECT_EQ(world.headersOnScreen(), std::vector{&world.header()});
        EXPECT_EQ(world.header().superview()->subviews().size(), 2U);
    }
}

}  // namespace
}  // namespace dulm
