/*
 * Fills one sheet with samples of the kit's fonts, scripts, icons, card backgrounds and colours.
 * Each function appends to the sheet it is given, so the order of the calls in looksPage() is the
 * order on the page. A function may leave its last row open, because the heading of the next one
 * closes it. Nothing here reacts to taps, and the page has no scenes.
 */
#include "platform/ui/image_view.h"
#include "simulator/gallery/pages.h"
#include "simulator/gallery/sheet.h"
#include "ui/kit/core/card_style.h"
#include "ui/kit/core/fade_truncating_label.h"
#include "ui/kit/core/icon.h"
#include "ui/kit/core/typography.h"

namespace dulm::gallery {

namespace {

void showType(Sheet& sheet) {
    sheet.heading("Type");
    sheet.addText("Display 2", NRVTypography::display2Font(), NRVTypography::display2FontOpacity());
    sheet.addText("Display 1", NRVTypography::display1Font(), NRVTypography::display1FontOpacity());
    sheet.addText("Headline", NRVTypography::headlineFont(), NRVTypography::headlineFontOpacity());
    sheet.addText("Title", NRVTypography::titleFont(), NRVTypography::titleFontOpacity());
    // Puts the four large styles in one row and the smaller ones in a second, only half a gap
    // below.
    sheet.endRow(Sheet::gap / 2);
    sheet.addText("Subhead", NRVTypography::subheadFont(), NRVTypography::subheadFontOpacity());
    sheet.addText("Body 2", NRVTypography::body2Font(), NRVTypography::body2FontOpacity());
    sheet.addText("Body 1", NRVTypography::body1Font(), NRVTypography::body1FontOpacity());
    sheet.addText("Caption", NRVTypography::captionFont(), NRVTypography::captionFontOpacity());
}

/// Each shows where the machine has a font for it.
void showScripts(Sheet& sheet) {
    sheet.heading("Scripts");
    for (const char* text : {"Часы", "Ρολόι", "ساعة", "שעון", "腕時計", "手表", "시계", "นาฬิกาข้อมือที่นี่", "घड़ी", "ঘড়ি", "கடிகாரம்"})
        sheet.addText(text, UIFont::systemFontOfSize(17), 0.87);
    sheet.addText("Boxes: this machine has no font for that script.", NRVTypography::captionFont(), NRVTypography::captionFontOpacity());
}

/// A colour group a row, each tone with a letter in the colour that can be read on it.
void showColors(Sheet& sheet) {
    sheet.heading("Colours");
    // Walks the groups by number, up to but not including White, so the numbers below it must have
    // no holes.
    for (int64_t id = 0; id < BWLColorGroup::White; ++id) {
        const auto group = BWLColorGroup::colorGroupWithID(id);
        const auto row = make<UIView>(CGRect(0, 0, 14 * 24, 16));
        for (int64_t tone = 0; tone < 14; ++tone) {
            const auto color = group->colorWithTone(tone);
            // A group can lack a tone. Its place then stays blank, because x comes from the tone's
            // number: tone 3 sits at 72 whether or not tone 2 exists, and the columns of all
            // groups line up.
            if (!color) continue;
            const auto field = make<UILabel>(CGRect(double(tone) * 24, 0, 24, 16));
            field->setBackgroundColor(color);
            field->setText("a");
            field->setFont(FUETypography::fenlixRegularWithSize(11));
            field->setTextAlignment(NSTextAlignmentCenter);
            // Without a readable colour for this tone and font, the label keeps its default one.
            if (const auto text = group->bodyTextColorOnTone(tone, field->font())) field->setTextColor(*text);
            row->addSubview(field);
        }
        sheet.add(row);
        // Closes the row after each odd id, so groups 0 and 1 share a row, then 2 and 3. Each
        // strip is 14 * 24 = 336 points wide; where two do not fit side by side, the sheet wraps
        // the second.
        if (id % 2) sheet.endRow(2);
    }
}

void showIcons(Sheet& sheet) {
    sheet.heading("Icons");
    // Counts through the icon numbers up to and including BWLIconTextSMS. The colours repeat after
    // 18 groups, so icon 20 gets the colour of group 2.
    for (int32_t type = 0; type <= BWLIconTextSMS; ++type)
        sheet.add(make<UIImageView>(BWLIcon::imageWithType(type, BWLColorGroup::colorGroupWithID(type % 18)->regularColor())));
}

void showCards(Sheet& sheet) {
    sheet.heading("Cards and labels");
    const char* titles[] = {"First", "A touched one", "A last one, whose text is too long for its card"};
    for (const bool isDark : {false, true}) {
        const auto style = make<FUECardStyle>();
        style->setUsesDarkTheme(isDark);
        const auto card = make<UIView>(CGRect(0, 0, 240, 3 * 40));
        for (int i = 0; i < 3; ++i) {
            const auto cell = make<UIImageView>(CGRect(0, 40 * i, 240, 40));
            // The first cell asks for the top of a card, the last for its bottom and the middle
            // one for the touched look. The cells abut at 40 points each, so that the three images
            // read as one card.
            cell->setImage(style->backgroundImage(i == 0, i == 2, i == 1, true));
            // Leaves 240 - 2 * 17 = 206 points for the text, which the third title exceeds, so
            // that its fade shows.
            const auto label = make<BVKFadeTruncatingLabel>(cell->bounds().insetBy({0, 17, 0, 17}));
            label->setText(titles[i]);
            label->setFont(FUEResources::sharedInstance().cardTextFont());
            label->setTextColor(isDark ? UIColor::whiteColor() : FUEResources::sharedInstance().darkTextColor());
            cell->addSubview(label);
            card->addSubview(cell);
        }
        sheet.add(card);
    }
    sheet.endRow(Sheet::gap);
}

}  // namespace

Page looksPage() {
    const auto sheet = make<Sheet>();
    showType(*sheet);
    showScripts(*sheet);
    showIcons(*sheet);
    showCards(*sheet);
    showColors(*sheet);
    return sheet;
}

}  // namespace dulm::gallery
