/*
 * Draws watch faces and their surroundings, and gives them as PNG bytes. A Dial draws a face in
 * its own units, and its draw method clips, moves and scales the sheet so that these fit the
 * wanted place, then picks the method for the look's style. The preview, gallery and banner
 * functions differ in the sheet, the background and the place they hand to draw. watchFrame draws
 * a watch without a face, as a picture that can stretch.
 */
#include "simulator/services/face_pictures.h"

#include <numbers>

#include "platform/graphics/context.h"

namespace dulm::services {

namespace {

constexpr double previewSide = 240;  // pixels
constexpr double fullTurn = 2 * std::numbers::pi;

// The colour is 0xRRGGBB: 0xffe9b0 gives 255, 233 and 176. The top byte must be 0, as the red part
// isn't masked.
UIColor colorOf(uint32_t rgb, double alpha = 1) {
    return UIColor::colorWithRed((rgb >> 16) / 255.0, (rgb >> 8 & 255) / 255.0, (rgb & 255) / 255.0, alpha);
}

/// Draws on a dial whose centre is 0, 0 and whose radius is 100. Turns count from twelve o'clock.
struct Dial {
    CGContext& sheet;
    const FaceLook& look;
    const FaceMoment moment;
    const UIColor ink = colorOf(look.ink), faint = colorOf(look.ink, 0.22), accent = colorOf(look.accent);
    // Both are parts of a full turn: at 3:30 minutes is 0.5 and hours is 3.5 / 12, about 0.29.
    // hours reads minutes, so it has to be declared after it.
    const double minutes = moment.minute / 60.0, hours = (moment.hour % 12 + minutes) / 12;

    // y grows downwards, hence the minus: a turn of 0 at radius 100 is 0, -100, and a quarter turn
    // is 100, 0.
    static CGPoint at(double turn, double radius) { return {radius * std::sin(turn * fullTurn), -radius * std::cos(turn * fullTurn)}; }
    static UIBezierPath circle(CGPoint center, double radius) {
        return UIBezierPath::bezierPathWithOvalInRect({center.x - radius, center.y - radius, 2 * radius, 2 * radius});
    }
    // The bar is laid out towards twelve and the sheet is turned under it. A negative from lets it
    // reach past the centre, as the hands do.
    void spoke(double turn, double from, double to, double width, const UIColor& color) const {
        sheet.saveState();
        sheet.rotate(turn * fullTurn);
        sheet.fill(UIBezierPath::bezierPathWithRoundedRect({-width / 2, -to, width, to - from}, width / 2), color);
        sheet.restoreState();
    }
    void ring(double radius, double turn, const UIColor& color) const {
        constexpr double width = 13;
        UIBezierPath arc;
        // Arc angles count from three o'clock, so a quarter turn is taken off to begin at twelve.
        arc.addArc({}, radius, -fullTurn / 4, (turn - 0.25) * fullTurn, true);
        sheet.stroke(circle({}, radius), faint, width);
        sheet.stroke(arc, color, width);
        // Rounds off both ends. At a turn of 0 the two circles coincide, so a dot still shows.
        for (const double end : {0.0, turn}) sheet.fill(circle(at(end, radius), width / 2), color);
    }
    void digit(int value, double x, const UIColor& color) const {
        // Bit n of a digit's entry lights bars[n], the lowest bit first. The value must be 0 to 9,
        // and x is the left edge of a digit 30 wide.
        constexpr uint8_t lit[] = {0x3f, 0x06, 0x5b, 0x4f, 0x66, 0x6d, 0x7d, 0x07, 0x7f, 0x6f};
        const CGRect bars[] = {{5, -31, 20, 6}, {24, -26, 6, 24}, {24, 2, 6, 24}, {5, 25, 20, 6},
                               {0, 2, 6, 24},   {0, -26, 6, 24},  {5, -3, 20, 6}};
        for (int bar = 0; bar < 7; ++bar)
            if (lit[value] >> bar & 1) sheet.fill(UIBezierPath::bezierPathWithRoundedRect(bars[bar].movedBy(x, 0), 3), color);
    }

    void hands(const UIColor& color) const {
        spoke(hours, -4, 50, 8, color);
        spoke(minutes, -4, 76, 5, color);
        sheet.fill(circle({}, 7), accent);
    }
    void classic() const {
        for (int mark = 0; mark < 12; ++mark) spoke(mark / 12.0, mark % 3 ? 84 : 78, 92, mark % 3 ? 2 : 4, ink);
        // This spoke stands at 36 of 60 whatever the moment is. It is drawn before the hands, so
        // that they lie over it.
        spoke(0.6, -14, 82, 2, accent);
        hands(ink);
    }
    void digits() const {
        // The shift holds for all that follows, until draw restores the sheet's state.
        if (moment.hour / 10 == 1) sheet.translate(-12, 0);  // a one stands at the right of its place
        digit(moment.hour / 10, -80, ink);
        digit(moment.hour % 10, -42, ink);
        for (const double y : {-12, 12}) sheet.fill(circle({0, y}, 3.5), ink);
        digit(moment.minute / 10, 12, accent);
        digit(moment.minute % 10, 50, accent);
    }
    void rings() const {
        ring(78, minutes, accent);
        ring(56, hours, ink);
    }
    void horizon() const {
        sheet.drawLinearGradient({{{0, colorOf(look.ground)}, {1, accent}}}, {0, -100}, {0, 60}, true);
        sheet.fill(circle({-38, 34}, 24), colorOf(0xffe9b0));
        // This circle and the next have their centres far below the dial, so that just their tops
        // show, from y = 45 and y = 40 down; the clip cuts off the rest.
        sheet.fill(circle({-50, 210}, 165), colorOf(0x6a4053));
        sheet.fill(circle({70, 200}, 160), colorOf(look.ground));
        hands(ink);
    }
    void orbit() const {
        for (const double radius : {46, 78}) sheet.stroke(circle({}, radius), faint, 2);
        sheet.fill(circle({}, 18), accent);
        sheet.fill(circle(at(hours, 46), 11), ink);
        sheet.fill(circle(at(minutes, 78), 7), ink);
    }
    void dots() const {
        // At 15 o'clock the dots one to three are lit; at 0 and at 12 o'clock none is.
        for (int hour = 1; hour <= 12; ++hour) sheet.fill(circle(at(hour / 12.0, 76), 9), hour <= moment.hour % 12 ? accent : faint);
        spoke(minutes, -4, 56, 8, ink);
    }

    void draw(const CGRect& place, bool isRound) const {
        // Indexed by the look's style, so the order here must match the style numbers, which run
        // from 0 to 5.
        constexpr void (Dial::*byStyle[])()
            const = {&Dial::classic, &Dial::digits, &Dial::rings, &Dial::horizon, &Dial::orbit, &Dial::dots};
        sheet.saveState();
        sheet.clip(isRound ? UIBezierPath::bezierPathWithOvalInRect(place) : UIBezierPath::bezierPathWithRect(place));
        sheet.fill(place, colorOf(look.ground));
        // Moves first and scales second, as the centre is given in the sheet's units. With a place
        // 600 wide the scale is 3, and the dial's radius of 100 becomes 300.
        sheet.translate(place.center().x, place.center().y);
        sheet.scale(place.width / 200, place.height / 200);
        (this->*byStyle[look.style])();
        sheet.restoreState();
    }
};

}  // namespace

std::string facePreview(const FaceLook& look, bool isRound) {
    CGContext sheet({previewSide, previewSide});
    Dial{sheet, look, {}}.draw({0, 0, previewSide, previewSide}, isRound);
    return sheet.image()->pngRepresentation()->string();
}

std::string faceInGallery(const FaceLook& look, FaceMoment moment) {
    CGContext sheet({720, 720});
    // The disc reaches 20 pixels beyond the dial, which leaves a rim.
    sheet.fill(Dial::circle({360, 360}, 320), colorOf(0x33363b));
    Dial{sheet, look, moment}.draw({60, 60, 600, 600}, true);
    return sheet.image()->pngRepresentation()->string();
}

std::string faceBanner(const FaceLook& look) {
    CGContext sheet({720, 352});
    sheet.drawLinearGradient({{{0, colorOf(look.accent)}, {1, colorOf(look.ground)}}}, {0, 0}, {720, 352}, true);
    sheet.fill(Dial::circle({360, 176}, 138), colorOf(0x26282c));
    // The dial's centre is 234 + 126 and 50 + 126, that of the disc, whose radius of 138 leaves a
    // rim of 12.
    Dial{sheet, look, {}}.draw({234, 50, 252, 252}, true);
    return sheet.image()->pngRepresentation()->string();
}

std::string watchFrame() {
    constexpr double width = 200, height = 230;  // a longer strap would reach under a grid's titles
    // The 1 leaves room for the border of one pixel that holds the stretch markers; nothing of the
    // watch may be drawn there.
    constexpr CGPoint center{1 + width / 2, 1 + height / 2};
    const CGRect glass(center.x - 80, center.y - 80, 160, 160);
    CGContext sheet({width + 2, height + 2});
    sheet.fill(UIBezierPath::bezierPathWithRoundedRect({center.x - 48, 1, 96, height}, 14), colorOf(0x4a4f57));
    sheet.fill(UIBezierPath::bezierPathWithRoundedRect({center.x + 86, center.y - 10, 14, 20}, 4), colorOf(0x9aa0a8));
    sheet.fill(Dial::circle(center, 92), colorOf(0xc9cdd3));
    sheet.fill(Dial::circle(center, 84), colorOf(0x17181b));
    // All of it stretches, so that it stays round.
    const CGRect markers[] = {
        {1, 0, width, 1}, {0, 1, 1, height}, {glass.x, height + 1, glass.width, 1}, {width + 1, glass.y, 1, glass.height}};
    // In a nine-patch picture, black on the top and left edges marks what stretches, and on the
    // bottom and right edges where the content goes, here the square around the glass.
    for (const CGRect& marker : markers) sheet.fill(marker, UIColor::blackColor());
    return sheet.image()->pngRepresentation()->string();
}

}  // namespace dulm::services
