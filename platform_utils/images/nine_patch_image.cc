/*
 * Draws a stretchable picture in a given size and works out where its content goes. The top and
 * left borders are read as lines of markers and cut into segments, each with its place in the
 * source and in the output. Every pair of a column and a row segment is then drawn as one tile.
 * The bottom and right markers are mapped through the same segments, so the content area follows
 * the stretching. Segments are measured in points, and only the drawing turns them into pixels.
 */
#include "platform_utils/images/nine_patch_image.h"

#include "platform/graphics/context.h"
#include "platform/system/device.h"

namespace dulm {

namespace {

// Compared as a whole, so a black that is half-transparent or off by one is no marker.
constexpr uint32_t markerPixel = 0xff000000;

using MarkerLine = std::vector<bool>;  // one side of the border, without the corners

/// Some columns or rows that are all fixed or all stretched. The source is counted without its border.
struct PatchSegment {
    int sourceStart, sourceLength;
    double outputStart, outputLength;
};
using PatchSegments = std::vector<PatchSegment>;

MarkerLine markersInRow(const Bitmap& source, int y) {
    MarkerLine line;
    // Without the corners, index 0 of the line is column 1 of the bitmap.
    for (int x = 1; x < source.width - 1; ++x) line.push_back(source.at(x, y) == markerPixel);
    return line;
}

MarkerLine markersInColumn(const Bitmap& source, int x) {
    MarkerLine line;
    for (int y = 1; y < source.height - 1; ++y) line.push_back(source.at(x, y) == markerPixel);
    return line;
}

// Fixed runs keep their length, and the stretched ones share the rest by theirs. For "..####.." in
// 40 points, 4 are fixed and 36 are left, so the segments start at 0, 2 and 38 and are 2, 36 and 2
// long.
PatchSegments segmentsFilling(double outputLength, const MarkerLine& stretches) {
    const auto stretchable = double(std::count(stretches.begin(), stretches.end(), true));
    // Never below 0: in 3 points the stretched run above gets no length, and the fixed ones run
    // past the edge.
    const double room = std::max(outputLength - (double(stretches.size()) - stretchable), 0.0);
    PatchSegments segments;
    double outputStart = 0;
    for (auto start = stretches.begin(); start != stretches.end();) {
        const auto end = std::find(start, stretches.end(), !*start);
        const int length = int(end - start);
        // Divides only in a run that stretches, so there is at least one marker to divide by.
        segments.push_back({int(start - stretches.begin()), length, outputStart, *start ? length * room / stretchable : length});
        outputStart += segments.back().outputLength;
        start = end;
    }
    return segments;
}

// The position is an edge between pixels, from 0 to the line's length, and the segments must cover
// that whole line, or nothing is found. With the segments above, 1 becomes 1 and 7 becomes 38 + 2
// * 1 / 2 = 39. An edge that two segments share goes to the first and comes out the same in both.
double positionInOutput(int position, const PatchSegments& segments) {
    const auto holds = [position](const PatchSegment& one) { return position <= one.sourceStart + one.sourceLength; };
    const PatchSegment& segment = *std::find_if(segments.begin(), segments.end(), holds);
    return segment.outputStart + segment.outputLength * (position - segment.sourceStart) / segment.sourceLength;
}

/// Start and length, in the output, of the first run of markers.
std::optional<std::pair<double, double>> contentExtent(const MarkerLine& content, const PatchSegments& segments) {
    const auto first = std::find(content.begin(), content.end(), true);
    if (first == content.end()) return std::nullopt;
    const double start = positionInOutput(int(first - content.begin()), segments);
    // The run's end is the edge behind its last marker. A run up to the end of the line gives the
    // line's length, which is still a valid position.
    const double end = positionInOutput(int(std::find(first, content.end(), false) - content.begin()), segments);
    return std::pair(start, end - start);
}

UIImage patchTile(const Bitmap& source, const PatchSegment& column, const PatchSegment& row) {
    auto tile = std::make_shared<Bitmap>(column.sourceLength, row.sourceLength);
    // The added 1 steps over the border, which the segments leave out.
    for (int y = 0; y < tile->height; ++y)
        for (int x = 0; x < tile->width; ++x) tile->at(x, y) = source.at(1 + column.sourceStart + x, 1 + row.sourceStart + y);
    return UIImage(std::move(tile));
}

std::shared_ptr<UIImage> stretchSourceImage(const Bitmap& source, const PatchSegments& columns, const PatchSegments& rows, CGSize size) {
    const double scale = UIDevice::current().screenScale;
    const auto pixel = [scale](double points) { return std::round(points * scale); };  // tiles that meet inside a pixel leave a seam
    CGContext context({std::floor(size.width * scale), std::floor(size.height * scale)});
    for (const PatchSegment& column : columns) {
        for (const PatchSegment& row : rows) {
            // Both edges are rounded and the length is taken from them. Rounding a start and a
            // length separately could leave neighbours a pixel apart.
            const double left = pixel(column.outputStart), right = pixel(column.outputStart + column.outputLength);
            const double top = pixel(row.outputStart), bottom = pixel(row.outputStart + row.outputLength);
            const CGRect place(left, top, right - left, bottom - top);
            // A stretched run without room has no width or height and is skipped.
            if (!place.isEmpty()) context.drawImage(patchTile(source, column, row), place);
        }
    }
    return context.image();
}

}  // namespace

std::shared_ptr<BXRNinePatchImage> BXRNinePatchImage::ninePatchWithImage(const UIImage& source, CGSize outputSize) {
    const Bitmap& bitmap = *source.bitmap();
    // From three pixels on, there is at least one inside the border, so no line of markers is
    // empty and there are segments to look positions up in.
    if (bitmap.width < 3 || bitmap.height < 3) return nullptr;
    const PatchSegments columns = segmentsFilling(outputSize.width, markersInRow(bitmap, 0));
    const PatchSegments rows = segmentsFilling(outputSize.height, markersInColumn(bitmap, 0));
    auto image = stretchSourceImage(bitmap, columns, rows, outputSize);
    if (!image) return nullptr;
    // The bottom line has the same length as the top one, and the right as the left, so their
    // positions fit these segments.
    const auto across = contentExtent(markersInRow(bitmap, bitmap.height - 1), columns);
    const auto down = contentExtent(markersInColumn(bitmap, bitmap.width - 1), rows);
    // Markers on one side alone mark no area.
    return make<BXRNinePatchImage>(std::move(image),
                                   across && down ? CGRect(across->first, down->first, across->second, down->second) : CGRect());
}

}  // namespace dulm
