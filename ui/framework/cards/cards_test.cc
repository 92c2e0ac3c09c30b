/*
 * Checks the card frame's geometry and the styling of labels and buttons. Each test sets up its
 * own world before it makes views, then compares frames, fonts or pixels with worked-out values.
 */
#include <gtest/gtest.h>

#include "ui/framework/base/colors.h"
#include "ui/framework/cards/card_border_view.h"
#include "ui/framework/cards/vey_theme.h"
#include "ui/framework/testing/framework_world.h"

namespace dulm {
namespace {

TEST(CardBorder, ItsGuidesLieInsideTheShadow) {
    FrameworkWorld world;
    const auto card = world.add<JEUCardBorderView>(CGRect(0, 0, 208, 106));
    auto guides = card->cardBorderLayoutGuides();
    card->layoutIfNeeded();
    card->setPaddingInsets({10, 12, 10, 12});
    card->setStretchResistancePriority(UILayoutPriorityDefaultLow);
    // Pinning both ends asks for a height above zero, which can win only because the line before
    // lowered the spacer's wish for none.
    addEquations(*card, {"verticalSpacer.top = border.top + 30", "verticalSpacer.bottom = padding.bottom"}, guides);
    card->layoutIfNeeded();
    EXPECT_EQ(guides.at("border").view->frame(), CGRect(4, 0, 200, 100));
    // Within the border at (4, 0), the insets give 4 + 12 = 16 and 0 + 10 = 10, and leave 200 - 24
    // by 100 - 20.
    EXPECT_EQ(guides.at("padding").view->frame(), CGRect(16, 10, 176, 80));
    // From 30 below the border's top to the padding's bottom at 90.
    EXPECT_EQ(card->flexibleSpace->frame().height, 60);
}

TEST(VeyTheme, LabelsShrinkOnlyAsTheirTypeAllows) {
    FrameworkWorld world;
    const auto headline = make<UILabel>(), fixed = make<UILabel>();
    headline->setText("<b>Fish &amp; chips</b>");
    JEUVeyTheme::themeLabel(*headline, JEUVeyTheme::Headline);
    JEUVeyTheme::themeLabel(*fixed, JEUVeyTheme::Headline, 20.0);
    EXPECT_EQ(headline->text(), "Fish & chips");
    // Headline is Huge: 36 points, times a scale of 25 / 36.
    EXPECT_DOUBLE_EQ(headline->font().pointSize() * headline->minimumScaleFactor(), 25);
    EXPECT_FALSE(fixed->adjustsFontSizeToFitWidth());
    // As an unsigned index, -1 is far beyond the table.
    EXPECT_FALSE(JEUVeyTheme::colorFromVeyColor(JEUVeyTheme::Color(-1)));
}

TEST(VeyTheme, EveryIconIsThereInTheColourOfItsState) {
    FrameworkWorld world;
    const auto has = [](const std::shared_ptr<UIImage>& image, uint32_t color) {
        return image && std::count(image->bitmap()->pixels.begin(), image->bitmap()->pixels.end(), color) > 0;
    };
    // Starts after NoIcon, which has no picture.
    for (int64_t type = JEUVeyTheme::Calendar; type <= JEUVeyTheme::Wallet; ++type) {
        const auto button = world.add<UIButton>();
        JEUVeyTheme::themeButton(*button, JEUVeyTheme::IconType(type));
        EXPECT_TRUE(has(button->currentImage(), 0xff4285f4)) << type;
        EXPECT_TRUE(has(button->imageForState(UIControlStateDisabled), 0xffcccccc)) << type;
        EXPECT_EQ(button->imageView()->layer()->isAnimating(), type == JEUVeyTheme::RemindAnimated);
    }
}

}  // namespace
}  // namespace dulm
