/*
 * Exercises the kit's view helpers, fading label, localizer, icons, button pictures and card
 * backgrounds. Each test gets a new Views fixture, and with it a SimulatedWorld, before its body
 * runs. The tests then set the surroundings they need, such as the bundle, the region or the kit's
 * switches, and look at the resulting properties. The fading test reads single pixels instead, as
 * the fade shows nowhere else.
 */
#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/context.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "platform/system/device.h"
#include "platform/text/region.h"
#include "platform/ui/text_field.h"
#include "ui/kit/core/card_style.h"
#include "ui/kit/core/fade_truncating_label.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/localizer.h"
#include "ui/kit/core/typography.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {
namespace {

struct Views : testing::Test {
    SimulatedWorld world;
};

std::shared_ptr<UILabel> labelWith(const std::string& text, const UIFont& font) {
    auto label = make<UILabel>(CGRect(0, 0, 100, 20));
    label->setText(text);
    label->setFont(font);
    return label;
}

TEST_F(Views, LettersThatAFontHasNot) {
    const UIFont fenlix = FUETypography::fenlixRegularWithSize(12), system = UIFont::systemFontOfSize(12);
    const auto label = labelWith("Zoë", fenlix);
    EXPECT_FALSE(fue_fallbackToSystemFontIfNeeded(*label));
    // A plain text has a single font, so the whole label moves to the system's, still at 12
    // points.
    label->setText("漢");
    EXPECT_TRUE(fue_fallbackToSystemFontIfNeeded(*label));
    EXPECT_EQ(label->font(), system);

    NSAttributedString text("a 漢", {.font = fenlix});
    // The underline splits the text into two runs, "a " and the rest. The fallback works run by
    // run, so without the split the "a" would lose its font too, and the check at index 0 would
    // fail.
    text.changeAttributes({2, 9}, [](auto& look) { look.underline = true; });
    label->setAttributedText(text);
    EXPECT_TRUE(fue_fallbackToSystemFontIfNeeded(*label));
    EXPECT_EQ(label->attributedText().attributesAtIndex(0).font, fenlix);
    EXPECT_EQ(label->attributedText().attributesAtIndex(2).font, system);
    label->setText("");
    EXPECT_FALSE(fue_fallbackToSystemFontIfNeeded(*label));
}

TEST_F(Views, TextThatCanBeReadOnItsBackground) {
    const auto label = labelWith("a", UIFont::systemFontOfSize(12));
    // Half grey on black turns white, but the opacity of 0.9 has to survive the change.
    label->setTextColor(UIColor::colorWithWhite(0.5, 0.9));
    bwl_setAccessibleTextColorForBackgroundColor(*label, UIColor::blackColor());
    EXPECT_EQ(label->textColor(), UIColor::colorWithWhite(1, 0.9));
}

TEST_F(Views, TurnRoundOnlyWhenTheKitDoes) {
    // Everything speaks for a right-to-left layout except the kit's own switch, so the first
    // relayout must leave the frames alone.
    NSBundle::mainBundle().localizations = {"en", "ar"};
    currentRegion() = Region{.languages = {"ar"}};
    UIDevice::current().systemVersion = "9.0";
    const auto view = make<UIView>(CGRect(0, 0, 200, 50));
    const auto left = labelWith("a", UIFont::systemFontOfSize(12)), centred = labelWith("b", UIFont::systemFontOfSize(12));
    left->setFrame({10, 0, 30, 20});
    centred->setTextAlignment(NSTextAlignmentCenter);
    const auto field = make<UITextField>(CGRect(0, 0, 50, 20));
    // The field is set to the left explicitly, while the first label relies on its default
    // alignment. Both are expected to end up on the right.
    field->setTextAlignment(NSTextAlignmentLeft);
    view->addSubview(left);
    view->addSubview(centred);
    view->addSubview(field);
    fue_relayoutSubviewsForRTL(*view);
    EXPECT_EQ(left->frame().x, 10);
    EXPECT_FALSE(BWLIcon::imageWithType(BWLIconReply)->flipsForRightToLeftLayoutDirection());

    // From here on the same call mirrors. The label is 30 wide and starts at 10 in a view of 200,
    // so it moves to 200 - 10 - 30 = 160.
    KitSwitches::shared().supportsRightToLeft = true;
    fue_relayoutSubviewsForRTL(*view);
    EXPECT_EQ(left->frame().x, 160);
    EXPECT_EQ(left->textAlignment(), NSTextAlignmentRight);
    EXPECT_EQ(field->textAlignment(), NSTextAlignmentRight);
    EXPECT_EQ(centred->textAlignment(), NSTextAlignmentCenter);
    // Only icons with a direction turn round: the reply arrow does, the plus sign does not.
    EXPECT_TRUE(BWLIcon::imageWithType(BWLIconReply)->flipsForRightToLeftLayoutDirection());
    EXPECT_FALSE(BWLIcon::imageWithType(BWLIconAdd)->flipsForRightToLeftLayoutDirection());
    fue_flipViewForRTL(*view);
    // The first entry of the transform is the horizontal scale, so -1 means mirrored from left to
    // right.
    EXPECT_EQ(view->transform().a, -1);
}

TEST_F(Views, FadeWhatDoesNotFit) {
    Typesetter::use(make<FixedTypesetter>());
    using Label = BVKFadeTruncatingLabel;
    // Reads the lowest eight bits of a pixel in the mask's second row: 255 shows the text fully,
    // lower values fade it.
    auto lightness = [](const UIImage& mask, int x) { return mask.bitmap()->at(x, 1) & 255; };
    // The flags choose the head and the tail. The wide mask fades at its tail only: still full at
    // 359 and half at 380, so the fade takes the last 40 of 400. The high one fades at its head:
    // half at 12 and full from 25, a quarter of its width of 100.
    const auto wide = Label::getLinearGradient({0, 0, 400, 20}, false, true), high = Label::getLinearGradient({0, 0, 100, 40}, true, false);
    EXPECT_EQ(lightness(*wide, 359), 255U);
    EXPECT_NEAR(lightness(*wide, 380), 127, 5);
    EXPECT_NEAR(lightness(*high, 12), 127, 5);
    EXPECT_EQ(lightness(*high, 25), 255U);

    // Calls drawTextInRect directly on a context of the label's size, so no window is needed. The
    // text is 60 wide: at a width of 40 it has to fade, at 80 it fits.
    auto draw = [](int32_t mode, double width) {
        const auto label = make<Label>(CGRect(0, 0, width, 20));
        label->setText("MMMMMMMMMM");
        label->setFont(UIFont::systemFontOfSize(10));  // 60 points wide
        label->truncateMode = mode;
        CGContext context({width, 20});
        label->drawTextInRect(context, label->bounds());
        return context.image()->bitmap();
    };
    // Takes the strongest alpha, the top eight bits, over the columns from `from` up to but not
    // including `to`. An average would also count the empty space around the letters. A low result
    // thus means that every pixel there is faint, a high one that at least one is nearly solid.
    auto ink = [](const Bitmap& picture, int from, int to) {
        unsigned most = 0;
        for (int y = 0; y < picture.height; ++y)
            for (int x = from; x < to; ++x) most = std::max(most, picture.at(x, y) >> 24);
        return most;
    };
    EXPECT_LT(ink(*draw(Label::FadeTail, 40), 38, 40), 60U);
    EXPECT_GT(ink(*draw(Label::FadeTail, 40), 0, 8), 200U);
    // The counterpart of the line above: with FadeBoth the first columns fade as well.
    EXPECT_LT(ink(*draw(Label::FadeBoth, 40), 0, 2), 60U);
    EXPECT_GT(ink(*draw(Label::FadeBoth, 80), 0, 8), 200U);  // it fits
}

TEST_F(Views, SpeakTheUsersLanguage) {
    const auto view = make<UIView>();
    // A leading ^ marks a text as a key to look up. The second label's key has no entry in the
    // table, so its text must stay as it is, mark included.
    const auto label = labelWith("^QuembaKitCoreCloseButton", UIFont::systemFontOfSize(12)), other = labelWith("^Nothing", label->font());
    const auto button = make<UIButton>();
    button->setTitle("^QuembaKitCoreMenuButton", UIControlStateHighlighted);
    // The same key without the mark: it must come through unchanged although the table has an
    // entry for it.
    button->setAccessibilityHint("QuembaKitCoreMenuButton");
    const auto segments = make<UISegmentedControl>(std::vector<std::string>{"^QuembaKitCoreMenuButton", "b"});
    const auto field = make<UITextField>();
    field->setPlaceholder("^QuembaKitCoreMenuButton");
    // The localizer is given only the parent, so it has to reach these through the subviews.
    for (const auto& subview : std::vector<std::shared_ptr<UIView>>{label, other, button, segments, field}) view->addSubview(subview);

    // The table of texts that the program would have.
    auto& files = NSFileManager::defaultManager();
    const std::string resources = files.homeFolder() + "/resources";
    // These are ASSERTs because without the table the checks below would fail for a reason
    // unrelated to the localizer.
    ASSERT_TRUE(files.makeFolder(resources + "/en.lproj"));
    ASSERT_TRUE(files.write(Data(std::string("QuembaKitCoreCloseButton = Close; QuembaKitCoreMenuButton = Menu;")),
                            resources + "/en.lproj/Localizable.strings"));
    // Has to point at the folder before the localizer runs, as the texts are looked up there.
    NSBundle::mainBundle().resourcePath = resources;
    make<BVKUILocalizer>()->localizeObject(*view);
    EXPECT_EQ(label->text(), "Close");
    EXPECT_EQ(other->text(), "^Nothing");
    EXPECT_EQ(segments->titleForSegmentAtIndex(0), "Menu");
    EXPECT_EQ(field->placeholder(), "Menu");
    EXPECT_EQ(button->titleForState(UIControlStateHighlighted), "Menu");
    EXPECT_EQ(button->accessibilityHint(), "QuembaKitCoreMenuButton");
}

TEST_F(Views, IconsInBars) {
    const auto more = BWLIcon::barButtonItemWithType(BWLIconMoreVert, *BWLColorGroup::quembaRedColors(), std::nullopt);
    EXPECT_EQ(more->accessibilityIdentifier(), "ic_more_vert");
    EXPECT_EQ(more->accessibilityLabel(), "More");
    // Insets run top, left, bottom, right, so this icon is shifted by -3 on the left and -7 on the
    // right. The add icon below needs no such correction.
    EXPECT_EQ(more->layoutInsets.get(), (UIEdgeInsets{0, -3, 0, -7}));
    const auto add = BWLIcon::templateBarButtonItemWithType(BWLIconAdd, std::nullopt);
    EXPECT_EQ(add->image.get()->renderingMode(), UIImageRenderingModeAlwaysTemplate);
    EXPECT_EQ(add->layoutInsets.get(), UIEdgeInsets());
}

TEST_F(Views, ButtonsTakePicturesByState) {
    const auto button = make<UIButton>();
    const auto& resources = FUEResources::sharedInstance();
    // Gives the highlighted state a picture of its own first, so that the test can see the
    // selector remove it.
    button->setImage(resources.checkmarkImage(), UIControlStateHighlighted);
    resources.applyImageSelector(&FUEResources::checkboxImageForState, *button);
    EXPECT_TRUE(button->imageForState(UIControlStateSelected));
    // A button without a picture for a state falls back to the normal one, so equal pictures mean
    // that the highlighted one is gone.
    EXPECT_EQ(button->imageForState(UIControlStateHighlighted), button->imageForState(UIControlStateNormal));  // cleared
}

TEST_F(Views, CardsHaveAPictureForEveryPlaceAndTheme) {
    const auto card = make<FUECardStyle>();
    FUECardStyle& style = *card;
    // The line starts 15.5 from the left and ends as far from the right, 320 - 15.5 = 304.5, half
    // a point below the rectangle's lower edge at 44. On half points a line one point wide fills
    // one row of points instead of straddling two.
    const auto divider = style.dividerPathForRect({0, 0, 320, 44}).steps();
    EXPECT_EQ(divider[0].to, (CGPoint{15.5, 44.5}));
    EXPECT_EQ(divider[1].to, (CGPoint{304.5, 44.5}));

    // Asking twice must give the same picture, and so must going to the dark theme and back. A
    // picture therefore has to be found by its theme as well as by its place, and the tag has to
    // differ between themes too.
    const auto light = style.backgroundImage(true, false, false, true);
    EXPECT_EQ(style.backgroundImage(true, false, false, true), light);
    const int tag = style.backgroundTagForFirst(true, false, true);
    style.setUsesDarkTheme(true);
    EXPECT_NE(style.backgroundImage(true, false, false, true), light);
    EXPECT_NE(style.backgroundTagForFirst(true, false, true), tag);
    style.setUsesDarkTheme(false);
    EXPECT_EQ(style.backgroundImage(true, false, false, true), light);
}

}  // namespace
}  // namespace dulm
