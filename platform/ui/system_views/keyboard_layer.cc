/*
 * Draws a keyboard and turns a point on it into text for UIKeyboard. keys() works out the keys
 * from the bounds and the current plane, and drawing and pressing both use it, so a key is hit
 * where it is seen. followKeyboard moves the layer in or out, and a press may change the plane,
 * which asks for a new drawing.
 */
#include "platform/ui/system_views/keyboard_layer.h"

#include "platform/ui/keyboard.h"
#include "platform/ui/window.h"

namespace dulm {

constexpr double keysInRow = 10, rowsOfKeys = 4;
// Indexed by Plane, so the order must stay that of the enumeration.
constexpr std::string_view keysOfPlanes[][3] = {
    {"qwertyuiop", "asdfghjkl", "zxcvbnm"}, {"QWERTYUIOP", "ASDFGHJKL", "ZXCVBNM"}, {"1234567890", "-/:;()$&@", ".,?!'_+"}};

void KeyboardLayer::followKeyboard() {
    const CGRect screen = UIScreen::mainScreen().bounds();
    const bool isUp = UIKeyboard::current().isVisible();
    // When the keyboard is down the layer waits just below the screen, so that coming up is a
    // slide of the same rectangle.
    const CGRect place(0, screen.height - (isUp ? UIKeyboard::height() : 0), screen.width, UIKeyboard::height());
    if (place == frame()) return;
    CATransaction::begin();
    // A mere move is animated. When the size changes too, as on a turned screen, the layer jumps.
    CATransaction::setDisableActions(place.size() != bounds().size());
    CATransaction::setAnimationDuration(UIKeyboard::animationDuration);
    CATransaction::setAnimationTimingFunction(CAMediaTimingFunction::easeInEaseOut());
    setFrame(place);
    CATransaction::commit();
    if (isUp) showPlane(Letters);
}

std::vector<KeyboardLayer::Key> KeyboardLayer::keys() const {
    const double width = bounds().width / keysInRow, height = bounds().height / rowsOfKeys;
    const auto at = [&](double column, double row, double span) { return CGRect(column * width, row * height, span * width, height); };
    std::vector<Key> keys{{"shift", "", plane_ == Letters ? Capitals : Letters, at(0, 2, 1.5)},
                          {"del", "\b", plane_, at(8.5, 2, 1.5)},
                          {plane_ == Signs ? "ABC" : "123", "", plane_ == Signs ? Letters : Signs, at(0, 3, 2.5)},
                          {"space", " ", Letters, at(2.5, 3, 5)},
                          {"return", "\n", Letters, at(7.5, 3, 2.5)}};
    double row = 0;
    for (const std::string_view characters : keysOfPlanes[plane_]) {
        // Centres a short row: nine keys start at column 0.5 and seven at 1.5, which leaves just
        // the room that shift and delete take in the third row.
        double column = (keysInRow - double(characters.size())) / 2;
        // A capital leads back to small letters, so shift holds for one character, while signs
        // stay until another plane is chosen.
        for (const char character : characters)
            keys.push_back({{character}, {character}, plane_ == Signs ? Signs : Letters, at(column++, row, 1)});
        ++row;
    }
    return keys;
}

void KeyboardLayer::showPlane(Plane plane) {
    if (std::exchange(plane_, plane) != plane) setNeedsDisplay();
}

bool KeyboardLayer::press(CGPoint point) {
    if (!UIKeyboard::current().isVisible() || !frame().contains(point)) return false;
    // The list is made before the loop, so showPlane may change the plane during it. A point
    // between keys types nothing, but still counts as on the keyboard.
    for (const Key& key : keys()) {
        if (!key.place.contains(convertPointFromLayer(point, nullptr))) continue;
        showPlane(key.leadsTo);
        UIKeyboard::current().type(key.text);
    }
    return true;
}

void KeyboardLayer::drawInContext(CGContext& context) {
    context.fill(bounds(), UIColor::colorWithRed(0.82, 0.83, 0.86));
    for (const Key& key : keys()) {
        const bool isCharacter = key.label.size() == 1;
        const CGRect cap = key.place.insetBy({6, 3, 6, 3});
        context.fill(UIBezierPath::bezierPathWithRoundedRect(cap, 5), UIColor::colorWithWhite(isCharacter || key.text == " " ? 1 : 0.7));
        const UIFont font = UIFont::systemFontOfSize(isCharacter ? 22 : 16);
        const NSParagraphStyle centred{.alignment = NSTextAlignmentCenter};
        context.drawText(NSAttributedString(key.label, {.font = font, .paragraphStyle = centred}),
                         cap.movedBy(0, (cap.height - font.lineHeight()) / 2), 1);
    }
}

}  // namespace dulm
