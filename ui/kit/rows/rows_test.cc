/*
 * Checks the heights, frames, accessibility and behaviour of the rows by showing them in a real
 * cell. The fixture installs a typesetter with fixed letter sizes, so the expected frames are
 * exact numbers that can be worked out by hand. Most tests make a row, pass it to show, and then
 * read the view; some change the row and show it again to see what a reused view keeps.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/context.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/ui/collection/collection_view.h"
#include "platform/url/url_error.h"
#include "ui/kit/core/testing/right_to_left.h"
#include "ui/kit/rows/checkbox_row.h"
#include "ui/kit/rows/error_row.h"
#include "ui/kit/rows/loading_row.h"
#include "ui/kit/rows/section_header_row.h"
#include "ui/kit/rows/weighted_value_row.h"

namespace dulm {
namespace {

// A letter of the usual font is 8.4 wide, a line 16.8 high, the padding 15.
struct Rows : testing::Test {
    Rows() { Typesetter::use(make<FixedTypesetter>()); }

    /// In a cell of the height that the row asks for, unless one is given.
    template <class View = FUETextContentView>
    std::shared_ptr<View> show(const std::shared_ptr<NSObject>& object, double width = 320, std::optional<double> height = {}) {
        // The row must have a height of its own even when one is given, because the argument of
        // value_or is computed either way.
        cell->setFrame({0, 0, width, height.value_or(*heightOfContentViewObject(*object, width))});
        host.show(object, *cell->contentView());
        // Frames are read right after show returns, so the layout is forced here.
        cell->layoutIfNeeded();
        // Null when the host's view isn't of the class that the test asked for.
        return std::dynamic_pointer_cast<View>(host.view());
    }

    // Declared first, so it is made before the cell and the host and outlives them.
    SimulatedWorld world;
    std::shared_ptr<UICollectionViewCell> cell = make<UICollectionViewCell>();
    // One host serves the whole test, so a second show can reuse the view of the first.
    HostedContentView host;
};

std::shared_ptr<UIImage> square(double side) { return CGContext({side, side}, 1).image(); }
// Each word is 30 letters, or 252 wide. In the 290 that a row of 320 leaves for text, no two fit
// on a line, so the words take a line each.
const std::string threeLines = "aaaaaaaaaaaaaaaaaaaaaaaaaaaaaa bbbbbbbbbbbbbbbbbbbbbbbbbbbbbb cccccccccccccccccccccccccccccc";

TEST_F(Rows, HeightsOfTextRows) {
    // Heights are rounded up at the end: one line gives 15 + 16.8 + 15 = 46.8, so 47, and two
    // labels with a distance of 4 give 67.6, so 68. A picture of 24 is higher than a line and
    // gives 54. Three lines cut to two give 63.6, so 64, and uncut 80.4, so 81. Without any text
    // the padding of 30 remains.
    const struct {
        std::string title, detail;
        double image;
        int64_t lines;
        double height;
    } cases[] = {{"a", "", 0, -1, 47},        {"", "b", 0, -1, 47},       {"a", "b", 0, -1, 68},      {"a", "", 24, -1, 54},
                 {threeLines, "", 0, -1, 47}, {threeLines, "", 0, 2, 64}, {threeLines, "", 0, 0, 81}, {"", "", 0, -1, 30}};
    for (const auto& c : cases) {
        const auto row = make<FUETextContentViewObject>(c.title, c.detail, c.image ? square(c.image) : nullptr);
        row->numberOfTextLines = c.lines;
        row->verticalDistanceBetweenLabels = 4;
        EXPECT_EQ(heightOfContentViewObject(*row, 320), c.height) << c.title << "/" << c.detail << "/" << c.lines;
    }
    EXPECT_EQ(heightOfContentViewObject(*make<FUEWrappedTextContentViewObject>(threeLines), 320), 81);
    // The width of 1 shows that a loading row's height doesn't depend on it.
    EXPECT_EQ(heightOfContentViewObject(*make<FUELoadingContentViewObject>(), 1), 88);
    // The base row has no height of its own, which is different from a height of 0.
    EXPECT_EQ(heightOfContentViewObject(*make<FUEBaseContentViewObject>(), 320), std::nullopt);
}

// The height of 101 is odd on purpose, so that centring gives halves. The labels take 17 + 4 + 17
// = 38 and would start at 31.5, which becomes 32; the picture would start at 38.5, which becomes
// 38. At the bottom they start at 101 - 15 - 38 = 48 and 101 - 15 - 24 = 62.
TEST_F(Rows, TextRoundsUpAndThePictureDown) {
    const struct {
        UIControlContentVerticalAlignment alignment;
        double text, image;
    } cases[] = {{UIControlContentVerticalAlignmentCenter, 32, 38},
                 {UIControlContentVerticalAlignmentTop, 15, 15},
                 {UIControlContentVerticalAlignmentBottom, 48, 62}};
    const auto row = make<FUETextContentViewObject>("a", "b", square(24));
    row->verticalDistanceBetweenLabels = 4;
    for (const auto& c : cases) {
        row->contentVerticalAlignment = c.alignment;
        const auto view = show(row, 320, 101);
        // The text starts at 49, after the padding of 15, the picture of 24 and a gap of 10, and
        // ends 15 before the right edge.
        EXPECT_EQ(view->textLabel()->frame(), CGRect(49, c.text, 256, 17));
        EXPECT_EQ(view->detailTextLabel()->frame(), CGRect(49, c.text + 21, 256, 17));
        EXPECT_EQ(view->imageView()->frame(), CGRect(15, c.image, 24, 24));
    }
}

TEST_F(Rows, ASubclassesHooksHoldForHeightAndLayout) {
    struct View : FUETextContentView {
        using FUETextContentView::FUETextContentView;
        UIEdgeInsets padding() const override { return {1, 2, 3, 4}; }
        bool textLabelIsAttributed() const override { return true; }
        int64_t numberOfTextLines() const override { return 0; }
        LabelText textFromObject(const NSObject&) const override {
            return NSAttributedString("Large", {.font = UIFont::systemFontOfSize(30)});
        }
    };
    struct Object : FUETextContentViewObject {
        ContentViewClass contentViewClass() const override { return ContentViewClass::of<View>(); }
    };
    const auto view = show<View>(make<Object>());
    EXPECT_EQ(view->bounds().height, 40);
    EXPECT_EQ(view->textLabel()->frame(), CGRect(2, 1, 314, 36));
    EXPECT_EQ(view->accessibilityLabel(), "Large");
    // A new object of the same class gets the same view back.
    EXPECT_EQ(show<View>(make<Object>()), view);
    EXPECT_NE(show(make<FUETextContentViewObject>("a")), view) << "not even for the class's parent";
    // The view that was replaced has left the cell, so they don't pile up.
    EXPECT_EQ(cell->contentView()->subviews().size(), 1u);
}

TEST_F(Rows, ADisabledRowIsDimmedUntilItIsUsedAgain) {
    const auto row = make<FUETextContentViewObject>("a", "b", nullptr, UIAccessibilityTraitButton);
    row->enabled = false;
    const auto view = show(row);
    // The overlay has to be the last subview to lie above the others and dim them.
    EXPECT_EQ(view->subviews().back(), view->transparentOverlay());
    EXPECT_EQ(view->transparentOverlay()->frame(), view->bounds());
    EXPECT_FALSE(view->isUserInteractionEnabled());
    EXPECT_EQ(view->accessibilityTraits(), UIAccessibilityTraitButton | UIAccessibilityTraitNotEnabled);
    EXPECT_EQ(view->accessibilityLabel(), "a, b");

    // Preparing for reuse has to undo the disabled state at once, without waiting for another row:
    // touches work again, and the traits and the spoken label are gone.
    view->prepareForReuse();
    view->layoutIfNeeded();
    EXPECT_EQ(view->subviews().size(), 3u);
    EXPECT_TRUE(view->isUserInteractionEnabled());
    EXPECT_EQ(view->accessibilityTraits(), 0u);
    EXPECT_EQ(view->accessibilityLabel(), std::nullopt);
}

TEST_F(Rows, BackgroundsComeBackAfterAHighlight) {
    const auto view = show(make<FUETextContentViewObject>("a"));
    // The two labels get different colours, so restoring one label's colour to the other would be
    // noticed.
    view->textLabel()->setBackgroundColor(UIColor::whiteColor());
    view->detailTextLabel()->setBackgroundColor(UIColor::clearColor());
    view->setHighlighted(true);
    EXPECT_EQ(view->textLabel()->backgroundColor()->alpha(), 0);
    view->setHighlighted(false);
    EXPECT_EQ(view->textLabel()->backgroundColor(), UIColor::whiteColor());
    EXPECT_EQ(view->detailTextLabel()->backgroundColor(), UIColor::clearColor());

    // Outside a superview, highlighting leaves the label's background as it is.
    view->removeFromSuperview();
    view->setHighlighted(true);
    EXPECT_EQ(view->textLabel()->backgroundColor(), UIColor::whiteColor());
}

// At size 20 a letter is 12 wide, so the 20 letters need 240. In a row of 100 they don't fit even
// at size 14, where they need 168, so 14 is the lower limit and not a size that fits. At 480 there
// is room again, and the font has to return to 20 instead of staying at the shrunken size.
TEST_F(Rows, AHeaderShrinksToFitAndGrowsAgain) {
    const auto header = make<FUESectionHeaderContentViewObject>("aaaaaaaaaaaaaaaaaaaa");
    header->textFont = UIFont::systemFontOfSize(20);
    const auto view = show(header, 100);
    EXPECT_EQ(view->textLabel()->font().pointSize(), 14);
    cell->setFrame({0, 0, 480, 60});
    cell->layoutIfNeeded();
    EXPECT_EQ(view->textLabel()->font().pointSize(), 20);
    EXPECT_EQ(view->accessibilityTraits(), UIAccessibilityTraitHeader);
}

TEST_F(Rows, RowsAreMirroredOnceAndOnlyIfTheyWant) {
    readFromRightToLeft();
    const auto row = make<FUEWrappedTextContentViewObject>("a", "", square(24));
    // Mirrored, the picture keeps its padding of 15 from the right edge: 320 - 15 - 24 = 281.
    EXPECT_EQ(show(row)->imageView()->frame().x, 281);
    row->shouldLayoutForRTL = false;
    EXPECT_EQ(show(row)->imageView()->frame().x, 15);
    EXPECT_EQ(show(row)->textLabel()->textAlignment(), NSTextAlignmentLeft) << "the same view was mirrored before";

    // The value otherwise stands to the right of the title; mirrored, it starts at the left
    // padding.
    const auto value = show(make<FUEWeightedValueContentViewObject>("Name", "Value"))->detailTextLabel();
    EXPECT_EQ(value->frame().x, 15);
    EXPECT_EQ(value->textAlignment(), NSTextAlignmentLeft);
}

TEST_F(Rows, ACheckboxTakesRoomFromTheText) {
    auto view = show<FUECheckboxContentView>(make<FUECheckboxContentViewObject>("a"));
    // The box sits at the right padding, 320 - 15 - 24 = 281, and in the row's height of 47 its
    // top of 11.5 is rounded down to 11. The text ends 10 before the box. In the leading position
    // the box takes the left side, and the text starts at 15 + 24 + 10 = 49.
    EXPECT_EQ(view->animationView()->frame(), CGRect(281, 11, 24, 24));
    EXPECT_EQ(view->textLabel()->frame().maxX(), 271);
    view = show<FUECheckboxContentView>(make<FUECheckboxContentViewObject>("a", "", false, 0, FUECheckboxPositionLeading));
    EXPECT_EQ(view->animationView()->frame().x, 15);
    EXPECT_EQ(view->textLabel()->frame(), CGRect(49, 15, 256, 17));
}

TEST_F(Rows, ACheckboxEndsOnItsLastStateHoweverFastItIsChanged) {
    const auto row = make<FUECheckboxContentViewObject>("a");
    const auto view = show<FUECheckboxContentView>(row);
    // At rest means that the animation has stopped and the picture equals the sheet for that state
    // in the row's colour. The pictures are compared by their PNG data, so two separately made
    // images can be equal.
    const auto restsOn = [&](bool checked) {
        const auto sheet = view->checkboxSpriteSheetForChecked(checked)->imageWithTintColor(*row->checkboxColor);
        return !view->animationView()->isAnimating() &&
               *view->animationView()->spriteSheetImage()->pngRepresentation() == *sheet->pngRepresentation();
    };
    EXPECT_EQ(view->accessibilityHint(), std::nullopt);
    row->setChecked(true, true);
    EXPECT_TRUE(view->animationView()->isAnimating());
    EXPECT_EQ(view->accessibilityHint(), "Double tap to deselect.");
    world.run(1s);
    EXPECT_TRUE(restsOn(true));

    row->setChecked(false, true);
    // The unchecking animation is interrupted after 50 ms by a change without animation. When all
    // the time has passed the box must still be checked, so a late end of the first animation may
    // not overwrite the newer state.
    world.run(50ms);
    row->setChecked(true);
    world.run(1s);
    EXPECT_TRUE(restsOn(true));
    EXPECT_EQ(view->accessibilityTraits(), UIAccessibilityTraitButton | UIAccessibilityTraitSelected);

    // Once the row has moved to another view, a change must animate that one only. The first view
    // was prepared for reuse and has to stay on its last picture, which is what restsOn looks at.
    const auto other = make<FUECheckboxContentView>();
    other->updateViewWithObject(row);
    view->prepareForReuse();
    row->setChecked(false, true);
    EXPECT_TRUE(other->animationView()->isAnimating());
    EXPECT_TRUE(restsOn(true));
}

TEST_F(Rows, TitleAndValueShareTheWidth) {
    const auto row = make<FUEWeightedValueContentViewObject>("Name", "Value");
    // The value weighs 2 against 1 for the title. Of the 301, the title gets a third, 100.33
    // rounded down to 100, and the value gets the remaining 201, so no point is lost to rounding.
    row->rightTextWeight = 2;
    row->accessibilityLabelIsAllLabels = false;
    row->setPadding({});
    const auto view = show(row, 301);
    EXPECT_EQ(view->textLabel()->frame(), CGRect(0, 13, 100, 17));
    EXPECT_EQ(view->detailTextLabel()->frame(), CGRect(100, 13, 201, 17));
    EXPECT_EQ(view->accessibilityLabel(), "Name");
    EXPECT_EQ(view->accessibilityValue(), "Value");
    EXPECT_EQ(heightOfContentViewObject(*make<FUEWeightedValueContentViewObject>(), 320), 0);

    struct Expanding : FUEWeightedValueContentView {
        ViewToExpand viewToExpandIfNecessary() const override { return ExpandDetailText; }
    };
    // The title "Name" needs only 33.6, rounded up to 34, so the value can grow to 301 - 34 = 267.
    EXPECT_EQ(make<Expanding>()->calculateTextWidths(*row, 301).right, 267);
    // These 15 letters need 126 on one line, more than the title's share of 100.
    row->title = "aaaaaaa bbbbbbb";
    EXPECT_EQ(make<Expanding>()->calculateTextWidths(*row, 301).left, 100) << "a title that is cut gives nothing away";
}

TEST_F(Rows, AnErrorStacksWhatItHas) {
    const auto row = make<FUEErrorContentViewObject>("a", [] {});
    row->detailText = "b";
    const auto view = show<FUEErrorContentView>(row);
    EXPECT_EQ(view->imageView()->frame(), CGRect(142, 25, 36, 36));
    EXPECT_EQ(view->textLabel()->frame(), CGRect(15, 76, 290, 17));
    EXPECT_EQ(view->detailTextLabel()->frame(), CGRect(15, 98, 290, 17));
    EXPECT_EQ(view->divider()->frame(), CGRect(10, 140, 300, 1));
    EXPECT_EQ(view->actionButton()->frame(), CGRect(0, 141, 320, 60));
    EXPECT_EQ(view->bounds().height, 201);

    // The row is changed and shown again in the same view, so the checks below also prove that
    // parts placed before are hidden. With picture and texts gone, only the button's 60 remain.
    row->errorImage = nullptr;
    row->title = row->detailText = "";
    EXPECT_EQ(show(row)->bounds().height, 60);
    EXPECT_TRUE(view->divider()->isHidden());
    row->title = "a";
    // An empty button text removes the button although the handler is still set. The title then
    // has a margin on both sides: 25 + 17 + 25 = 67.
    row->buttonTitle = "";
    EXPECT_EQ(show(row)->bounds().height, 67);
    EXPECT_TRUE(view->actionButton()->isHidden());
}

TEST_F(Rows, TryingAgainTellsTheHandlerElseTheDelegate) {
    struct Delegate : FUEErrorContentViewObjectDelegate {
        void tryAgainButtonWasTappedForObject(FUEErrorContentViewObject&) override { told += "delegate "; }
        std::string told;
    };
    // The row holds its delegate weakly, so this variable is what keeps the delegate alive for the
    // taps.
    const auto delegate = std::make_shared<Delegate>();
    const auto row = make<FUEErrorContentViewObject>("a", "b", delegate);
    const auto view = show<FUEErrorContentView>(row);
    const auto tap = [&] { view->actionButton()->sendActionsForControlEvents(UIControlEventTouchUpInside); };
    tap();
    // Set after the row was shown: the handler is looked up at the tap, and it goes before the
    // delegate, which is still there.
    row->errorHandler = [&] { delegate->told += "handler "; };
    tap();
    // After this the view has no row to tell, so the third tap adds nothing.
    view->prepareForReuse();
    tap();
    EXPECT_EQ(delegate->told, "delegate handler ");
}

TEST_F(Rows, ErrorsAreToldByTheirKind) {
    const auto titleFor = [](const char* domain, int code) {
        return FUEErrorContentViewObject::objectWithError(NSError(domain, code), [] {})->title;
    };
    // -1009 is no connection and -1005 a lost one, which share a title; -1001 is a timeout and
    // counts as a server that can't be reached. The last case repeats -1009 in another domain,
    // where the number must not be read as a network error.
    EXPECT_EQ(titleFor(NSURLErrorDomain, -1009), "No network connection");
    EXPECT_EQ(titleFor(NSURLErrorDomain, -1005), "No network connection");
    EXPECT_EQ(titleFor(NSURLErrorDomain, -1001), "The server can't be reached");
    EXPECT_EQ(titleFor("Other", -1009), "Something went wrong");
}

}  // namespace
}  // namespace dulm
