/*
 * Turns a mark into a small image by drawing a few paths, and keeps the result for later calls. A
 * mark is first described as data, and one routine then draws each description in the same order,
 * the circle first and the lines over it. The images lie in one shared map that has no lock, so
 * calls mustn't overlap.
 */
#include "platform/ui/marks.h"

#include "platform/dispatch/process.h"
#include "platform/graphics/context.h"
#include "platform/system/device.h"

namespace dulm {
namespace {

struct MarkDrawing {
    CGSize size;
    UIColor color;
    std::vector<std::vector<CGPoint>> lines;
    CGRect circle = {};
    bool filled = false;  // the circle; the lines are white then
};

MarkDrawing drawingOfMark(UIMark mark) {
    const UIColor grey = UIColor::colorWithWhite(0.7), blue = UIColor::colorWithRed(0, 122 / 255.0, 1);
    const std::vector<CGPoint> dash{{6, 11}, {16, 11}};
    switch (mark) {
        case UIMark::Chevron:
            return {{9, 14}, grey, {{{1, 1}, {7, 7}, {1, 13}}}};
        case UIMark::Check:
            return {{14, 12}, blue, {{{1, 6}, {5, 10}, {13, 1}}}};
        case UIMark::Info:
            return {{22, 22}, blue, {{{11, 5}, {11, 7}}, {{11, 9}, {11, 17}}}, {1, 1, 20, 20}};
        case UIMark::Remove:
            return {{22, 22}, UIColor::colorWithRed(0.9, 0.2, 0.2), {dash}, {0, 0, 22, 22}, true};
        case UIMark::Add:
            return {{22, 22}, UIColor::colorWithRed(0.2, 0.7, 0.3), {dash, {{11, 6}, {11, 16}}}, {0, 0, 22, 22}, true};
        case UIMark::Grip:
            return {{20, 12}, grey, {{{0, 1}, {20, 1}}, {{0, 6}, {20, 6}}, {{0, 11}, {20, 11}}}};
        case UIMark::Clear:
            return {{16, 16}, grey, {{{5, 5}, {11, 11}}, {{11, 5}, {5, 11}}}, {0, 0, 16, 16}, true};
        case UIMark::Search:
            break;
    }
    // Search breaks out to here, so a value outside the enumeration also gets this sign and the
    // function can't run off its end.
    return {{14, 14}, grey, {{{9, 9}, {13, 13}}}, {1, 1, 9, 9}};
}

struct DrawnMarks : NSObject {
    std::map<UIMark, std::shared_ptr<UIImage>> images;
};

}  // namespace

std::shared_ptr<UIImage> imageOfMark(UIMark mark) {
    constexpr double lineWidth = 1.75;
    // A reference into the map: the first call for a mark inserts a null entry, and the assignment
    // at the end fills that same entry.
    auto& image = shared<DrawnMarks>().images[mark];
    if (image) return image;
    const MarkDrawing drawing = drawingOfMark(mark);
    CGContext context(drawing.size, UIDevice::current().screenScale);
    if (drawing.filled)
        context.fill(UIBezierPath::bezierPathWithOvalInRect(drawing.circle), drawing.color);
    else if (!drawing.circle.isEmpty())
        context.stroke(UIBezierPath::bezierPathWithOvalInRect(drawing.circle), drawing.color, lineWidth);
    UIBezierPath path;
    for (auto& line : drawing.lines) {
        // Starting with a move keeps a line from joining the one before. Each line needs at least
        // one point for front().
        path.moveToPoint(line.front());
        for (size_t i = 1; i < line.size(); ++i) path.addLineToPoint(line[i]);
    }
    context.stroke(path, drawing.filled ? UIColor::whiteColor() : drawing.color, lineWidth);
    image = context.image();
    return image;
}

}  // namespace dulm
