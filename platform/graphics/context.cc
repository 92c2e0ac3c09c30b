/*
 * Draws paths, gradients, pictures and text with cairo on a sheet of pixels that can be read back
 * or made into an image. The pen holds the transform and the clip, `state_` the blend mode, alpha
 * and shadow; saving and restoring move both together. Shapes, gradients, pictures and text go
 * through `compose`, which draws at once or, for a shadow or for an effect on the whole, first on
 * a transparent layer. Drawing is sent to a layer by swapping the insides of the sheets, so the
 * same methods serve both.
 */
#include "platform/graphics/context.h"

#include <cairo.h>

#include "platform/dispatch/process.h"
#include "platform/graphics/pango_typesetter.h"
#include "platform/graphics/text_layout.h"

namespace dulm {

/// The pixels and the pen.
struct CGContext::Sheet {
    Sheet(int width, int height) : surface(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, width, height)), pen(cairo_create(surface)) {}
    ~Sheet() {
        cairo_destroy(pen);
        cairo_surface_destroy(surface);
    }
    Sheet(const Sheet&) = delete;
    int width() const { return cairo_image_surface_get_width(surface); }
    int height() const { return cairo_image_surface_get_height(surface); }
    const uint32_t* row(int y) const {
        // A stride counts bytes, so the step to the row is made before the cast to pixels.
        return reinterpret_cast<const uint32_t*>(cairo_image_surface_get_data(surface) +
                                                 ptrdiff_t(y) * cairo_image_surface_get_stride(surface));
    }

    // Declared before the pen, which is created from it.
    cairo_surface_t* surface;
    cairo_t* pen;
};

static cairo_operator_t cairoOperator(CGBlendMode mode) {
    switch (mode) {
        case kCGBlendModeNormal:
            return CAIRO_OPERATOR_OVER;
        case kCGBlendModeMultiply:
            return CAIRO_OPERATOR_MULTIPLY;
        case kCGBlendModeHue:
            return CAIRO_OPERATOR_HSL_HUE;
        case kCGBlendModeCopy:
            return CAIRO_OPERATOR_SOURCE;
        // In cairo this operator and DEST_IN also clear what lies outside the shape that is drawn;
        // only a clip holds them back.
        case kCGBlendModeSourceIn:
            return CAIRO_OPERATOR_IN;
        case kCGBlendModeDestinationIn:
            return CAIRO_OPERATOR_DEST_IN;
    }
    return CAIRO_OPERATOR_OVER;
}

// Leaves the path on the pen for the caller to clip or stroke. Cairo transforms each point as it
// is added, so the transform has to be set before, and later changes to it don't move the path.
static void trace(cairo_t* pen, const UIBezierPath& path) {
    cairo_new_path(pen);
    cairo_set_fill_rule(pen, path.usesEvenOddFillRule() ? CAIRO_FILL_RULE_EVEN_ODD : CAIRO_FILL_RULE_WINDING);
    for (auto& step : path.steps()) {
        switch (step.kind) {
            case UIBezierPath::Step::Move:
                cairo_move_to(pen, step.to.x, step.to.y);
                break;
            case UIBezierPath::Step::Line:
                cairo_line_to(pen, step.to.x, step.to.y);
                break;
            case UIBezierPath::Step::Curve:
                cairo_curve_to(pen, step.control1.x, step.control1.y, step.control2.x, step.control2.y, step.to.x, step.to.y);
                break;
            case UIBezierPath::Step::Close:
                cairo_close_path(pen);
                break;
        }
    }
}

/// Reads the bitmap where it lies: it must outlive the surface's use.
static cairo_surface_t* surfaceOf(const Bitmap& bitmap) {
    // Cairo wants bytes that it may write; the callers here use the surface only as a source.
    auto* bytes = reinterpret_cast<unsigned char*>(const_cast<uint32_t*>(bitmap.pixels.data()));
    return cairo_image_surface_create_for_data(bytes, CAIRO_FORMAT_ARGB32, bitmap.width, bitmap.height, bitmap.width * 4);
}

static void setInk(cairo_t* pen, const UIColor& color) {
    if (const auto& tile = color.patternImage()) {
        cairo_surface_t* surface = surfaceOf(*tile->bitmap());
        cairo_set_source_surface(pen, surface, 0, 0);
        // The pen's source has its own reference to the surface, so ours can go.
        cairo_surface_destroy(surface);
        cairo_pattern_set_extend(cairo_get_source(pen), CAIRO_EXTEND_REPEAT);
        cairo_matrix_t inPoints;
        cairo_matrix_init_scale(&inPoints, tile->scale(), tile->scale());
        // A pattern's matrix leads from the drawing to the tile, not back: at scale 2, the point
        // 10 reads the pixel 20.
        cairo_pattern_set_matrix(cairo_get_source(pen), &inPoints);
        return;
    }
    // Only a pattern without an image has no reading, and it paints nothing.
    const UIColor::RGB rgb = color.getRed().value_or(UIColor::RGB{0, 0, 0, 0});
    cairo_set_source_rgba(pen, rgb.red, rgb.green, rgb.blue, rgb.alpha);
}

CGContext::CGContext(CGSize size, double scale, Kind kind) : scale_(scale), kind_(kind) {
    // The small number forgives rounding errors: 10.000000001 pixels stay 10, while 10.2 become
    // 11.
    auto pixels = [&](double points) { return std::ceil(points * scale - 1e-6); };
    // Cairo's image surfaces go up to 32767 pixels a side. An impossible size gets an empty sheet,
    // on which drawing has no effect and from which `image` gives null.
    const bool possible =
        Bitmap::canBe(pixels(size.width), pixels(size.height)) && std::max(pixels(size.width), pixels(size.height)) < 32768;
    sheet_ = possible ? std::make_unique<Sheet>(int(pixels(size.width)), int(pixels(size.height))) : std::make_unique<Sheet>(0, 0);
    // A new pen's ink is opaque black, so a grey sheet starts black, the others transparent.
    if (kind == Grey) cairo_paint(sheet_->pen);
    cairo_scale(sheet_->pen, scale, scale);
}

CGContext::~CGContext() = default;

void CGContext::saveState() {
    cairo_save(sheet_->pen);
    // Cairo's own stack knows nothing of mode, alpha and shadow, so they get one beside it. The
    // two have to stay equally deep.
    saved_.push_back(state_);
}

void CGContext::restoreState() {
    // Checked first, since a cairo_restore too many puts the pen into an error state in which it
    // ignores whatever follows.
    if (saved_.empty()) fail("a drawing state is restored that wasn't saved");
    cairo_restore(sheet_->pen);
    state_ = std::move(saved_.back());
    saved_.pop_back();
}

void CGContext::concat(const CGAffineTransform& transform) {
    // Cairo's fields come in the order xx, yx, xy, yy, x0, y0, which matches a, b, c, d, tx, ty.
    const cairo_matrix_t matrix{transform.a, transform.b, transform.c, transform.d, transform.tx, transform.ty};
    cairo_transform(sheet_->pen, &matrix);
}

void CGContext::clip(const UIBezierPath& path) {
    trace(sheet_->pen, path);
    // Cuts the present clip further and never widens it; only restoring a saved state gives room
    // back.
    cairo_clip(sheet_->pen);
}

// Only noted here, for `compose` to paint. A colour with alpha 0 means no shadow.
void CGContext::setShadow(CGSize offset, double blur, const UIColor& color) {
    state_.shadowOffset = offset;
    state_.shadowBlur = blur;
    state_.shadowColor = color;
}

/// Draws on a sheet of its own, with the same transform.
void CGContext::drawOnLayer(Sheet& layer, const State& state, const std::function<void()>& draw) {
    // The transform comes along but the clip doesn't: that takes effect when the layer is put on
    // the sheet.
    cairo_matrix_t matrix;
    cairo_get_matrix(sheet_->pen, &matrix);
    cairo_set_matrix(layer.pen, &matrix);
    const State outside = std::exchange(state_, state);
    // `draw` finds the pen through `sheet_`, so swapping the insides sends its work to the layer
    // without its knowing.
    std::swap(sheet_->surface, layer.surface);
    std::swap(sheet_->pen, layer.pen);
    draw();
    std::swap(sheet_->surface, layer.surface);
    std::swap(sheet_->pen, layer.pen);
    state_ = outside;
    // Pending drawing has to reach the memory before paintShadow reads the pixels there.
    cairo_surface_flush(layer.surface);
}

/// Draws something that may throw a shadow. Unless it minds the blend mode and the alpha itself, they are applied to the whole.
void CGContext::compose(bool mindsModeAndAlpha, const std::function<void()>& draw) {
    // Letters that overlap at alpha 0.5 would be darker where they cross if each were faded alone.
    // Drawn opaque on a layer, they are faded once, together.
    const bool isPlain = mindsModeAndAlpha || (state_.mode == kCGBlendModeNormal && state_.alpha == 1);
    if (isPlain && state_.shadowColor.alpha() == 0) return draw();
    Sheet layer(sheet_->width(), sheet_->height());
    // With the default state, a `draw` that minds mode and alpha applies neither here; they come
    // once, when the layer is painted below.
    drawOnLayer(layer, State(), draw);
    cairo_save(sheet_->pen);
    // What is on the layer has been transformed already, and its pixels match the sheet's one for
    // one.
    cairo_identity_matrix(sheet_->pen);
    // Before the layer itself, so that the shadow lies beneath.
    if (state_.shadowColor.alpha() > 0) paintShadow(layer);
    cairo_set_source_surface(sheet_->pen, layer.surface, 0, 0);
    cairo_set_operator(sheet_->pen, cairoOperator(state_.mode));
    cairo_paint_with_alpha(sheet_->pen, state_.alpha);
    cairo_restore(sheet_->pen);
}

/// Numbers in rows.
struct Alphas {
    int width, height;
    std::vector<uint8_t> numbers;

    uint8_t* row(int y) { return &numbers[size_t(y) * size_t(width)]; }
    // smoothRows works along rows only; turning the numbers lets it smooth the columns too, and
    // turning twice brings them back.
    Alphas turned() {  // rows become columns
        Alphas result{height, width, std::vector<uint8_t>(numbers.size())};
        for (int y = 0; y < height; ++y)
            for (int x = 0; x < width; ++x) result.numbers[size_t(x) * size_t(height) + size_t(y)] = row(y)[x];
        return result;
    }
    /// Each number becomes the mean of those up to `reach` before and after it in its row, beyond the ends 0.
    void smoothRows(int reach) {
        const uint32_t share = (1u << 24) / uint32_t(2 * reach + 1);  // quicker than a division for each
        // The row lies here behind `reach` + 1 zeros and before `reach` more, so the window can
        // pass both ends without a check. The zeros survive from row to row, as only the middle is
        // overwritten.
        std::vector<uint8_t> old(size_t(width + 2 * reach + 1));
        for (int y = 0; y < height; ++y) {
            std::copy_n(row(y), width, old.begin() + reach + 1);
            uint32_t sum = 0;
            for (int x = 0; x < reach; ++x) sum += old[size_t(reach + 1 + x)];
            for (int x = 0; x < width; ++x) {
                // The window moves on by one: in comes the number `reach` after x, out goes the
                // one `reach` + 1 before it. A negative difference wraps round in the unsigned sum
                // and still comes out right.
                sum += old[size_t(x + 2 * reach + 1)] - old[size_t(x)];
                // Adding half rounds to the nearest. With a reach of 2 the share is 3355443: five
                // times 255 make 1275, and the result is 255 again. The product stays below 256
                // times 2^24, so it fits into 32 bits.
                row(y)[x] = uint8_t((sum * share + (1u << 23)) >> 24);
            }
        }
    }
};

void CGContext::paintShadow(const Sheet& layer) {
    Alphas alphas{layer.width(), layer.height(), {}};
    alphas.numbers.reserve(size_t(alphas.width) * size_t(alphas.height));
    // Only the alpha counts: a shadow has the layer's shape but none of its colours.
    for (int y = 0; y < alphas.height; ++y)
        for (int x = 0; x < alphas.width; ++x) alphas.numbers.push_back(uint8_t(layer.row(y)[x] >> 24));

    // A blur of 4 at scale 2 reaches 4 pixels, so each box is 9 wide. A reach of 0 skips the
    // smoothing, and the edge stays sharp.
    const int reach = int(state_.shadowBlur * scale_ / 2 + 0.5);
    for (int direction = 0; direction < 2 && reach > 0; ++direction) {
        // Three passes of a box come close to a bell whose spread is half the blur.
        for (int pass = 0; pass < 3; ++pass) alphas.smoothRows(reach);
        // The second round smooths what were columns, and turns everything upright again.
        alphas = alphas.turned();
    }

    cairo_surface_t* shadow = cairo_image_surface_create(CAIRO_FORMAT_A8, alphas.width, alphas.height);
    for (int y = 0; y < alphas.height; ++y)
        std::copy_n(alphas.row(y), alphas.width,
                    cairo_image_surface_get_data(shadow) + ptrdiff_t(y) * cairo_image_surface_get_stride(shadow));
    // Cairo has to be told of pixels that were written without it.
    cairo_surface_mark_dirty(shadow);
    // The layer was drawn at full alpha, so the drawing's own has to fade the shadow here.
    setInk(sheet_->pen, state_.shadowColor.colorWithAlphaComponent(state_.shadowColor.alpha() * state_.alpha));
    // `compose` has reset the transform, so the offset is in pixels: it grows with the sheet's
    // scale, but doesn't turn with the drawing.
    cairo_mask_surface(sheet_->pen, shadow, state_.shadowOffset.width * scale_, state_.shadowOffset.height * scale_);
    cairo_surface_destroy(shadow);
}

// Shapes are painted through a clip, not filled: so every blend mode leaves alone what lies outside.

void CGContext::fill(const UIBezierPath& path, const UIColor& color) {
    compose(true, [&] {
        cairo_t* pen = sheet_->pen;
        cairo_save(pen);
        trace(pen, path);
        cairo_clip(pen);
        setInk(pen, color);
        // Read when the drawing happens: on a layer of `compose` this is the default state,
        // otherwise the one that was set.
        cairo_set_operator(pen, cairoOperator(state_.mode));
        cairo_paint_with_alpha(pen, state_.alpha);
        cairo_restore(pen);
    });
}

void CGContext::stroke(const UIBezierPath& path, const UIColor& color, double lineWidth) {
    compose(false, [&] {
        trace(sheet_->pen, path);
        setInk(sheet_->pen, color);
        cairo_set_line_width(sheet_->pen, lineWidth);
        cairo_stroke(sheet_->pen);
    });
}

// Takes over the caller's reference to the pattern, and gives it up once the pen has its own.
// Paints all that the clip leaves free.
static void paintGradient(cairo_t* pen, cairo_pattern_t* pattern, const CGGradient& gradient) {
    for (auto& stop : gradient.stops) {
        const UIColor::RGB rgb = stop.color.getRed().value_or(UIColor::RGB{0, 0, 0, 0});
        cairo_pattern_add_color_stop_rgba(pattern, stop.location, rgb.red, rgb.green, rgb.blue, rgb.alpha);
    }
    cairo_set_source(pen, pattern);
    cairo_pattern_destroy(pattern);
    cairo_paint(pen);
}

void CGContext::drawLinearGradient(const CGGradient& gradient, CGPoint start, CGPoint end, bool extends) {
    compose(false, [&] {
        cairo_pattern_t* pattern = cairo_pattern_create_linear(start.x, start.y, end.x, end.y);
        // PAD carries the outermost colours on beyond the two points; NONE leaves those places
        // transparent.
        cairo_pattern_set_extend(pattern, extends ? CAIRO_EXTEND_PAD : CAIRO_EXTEND_NONE);
        paintGradient(sheet_->pen, pattern, gradient);
    });
}

/// From the pixels of a stored picture to its place as it stands upright.
static CGAffineTransform turning(UIImageOrientation orientation, double width, double height) {
    // Width and height are those of the stored picture. One of 40 by 30 that is marked Left
    // becomes 30 wide and 40 high: (x, y) goes to (y, 40 - x), so its top right corner lands at
    // the top left.
    switch (orientation) {
        case UIImageOrientationUp:
            return {};
        case UIImageOrientationDown:
            return {-1, 0, 0, -1, width, height};
        case UIImageOrientationLeft:
            return {0, -1, 1, 0, 0, width};
        case UIImageOrientationRight:
            return {0, 1, -1, 0, height, 0};
        case UIImageOrientationUpMirrored:
            return {-1, 0, 0, 1, width, 0};
        case UIImageOrientationDownMirrored:
            return {1, 0, 0, -1, 0, height};
        case UIImageOrientationLeftMirrored:
            return {0, 1, 1, 0, 0, 0};
        case UIImageOrientationRightMirrored:
            return {0, -1, -1, 0, height, width};
    }
    return {};
}

// The part has to lie inside the bitmap; fractions of a pixel are dropped.
static Bitmap cutOut(const Bitmap& bitmap, const CGRect& part) {
    Bitmap result(int(part.width), int(part.height));
    for (int y = 0; y < result.height; ++y)
        std::copy_n(&bitmap.pixels[size_t(int(part.y) + y) * size_t(bitmap.width) + size_t(part.x)], result.width,
                    &result.pixels[size_t(y) * size_t(result.width)]);
    return result;
}

/// A picture whose pixels are as large as the sheet's goes to the nearest whole one: it stays sharp, and is copied many times as fast
/// as it would be mixed.
static void snapToPixels(cairo_t* pen) {
    constexpr double unseen = 1e-6;
    cairo_matrix_t matrix;
    cairo_get_matrix(pen, &matrix);
    if (std::abs(matrix.xx - 1) + std::abs(matrix.yy - 1) + std::abs(matrix.xy) + std::abs(matrix.yx) > unseen) return;
    // A picture at 10.4 goes to 10, one at 10.5 to 11.
    cairo_matrix_init_translate(&matrix, std::floor(matrix.x0 + 0.5), std::floor(matrix.y0 + 0.5));
    cairo_set_matrix(pen, &matrix);
}

/// The part of the bitmap, in the size of a tile, as often as it takes to fill the rectangle.
void CGContext::drawPicture(const Bitmap& bitmap, const CGRect& part, const CGRect& rect, CGSize tile) {
    // Insets of 0 give cells without width or height, which would divide by 0 in the scaling
    // below.
    if (part.isEmpty() || rect.isEmpty()) return;
    const bool isWhole = part == CGRect(0, 0, bitmap.width, bitmap.height);
    // Cairo repeats or extends a surface from its edges, so a part needs a surface of its own. The
    // copy has to live until the painting is done.
    const Bitmap cut = isWhole ? Bitmap() : cutOut(bitmap, part);
    cairo_surface_t* surface = surfaceOf(isWhole ? bitmap : cut);
    cairo_t* pen = sheet_->pen;
    cairo_save(pen);
    // Clipped before the scaling and snapping, so the rectangle stays where the caller wants it.
    trace(pen, UIBezierPath::bezierPathWithRect(rect));
    cairo_clip(pen);
    cairo_translate(pen, rect.x, rect.y);
    cairo_scale(pen, tile.width / part.width, tile.height / part.height);
    snapToPixels(pen);
    // A source is tied to the transform in force when it is set, so this has to follow the scaling
    // and snapping.
    cairo_set_source_surface(pen, surface, 0, 0);
    cairo_pattern_set_extend(cairo_get_source(pen), tile == rect.size() ? CAIRO_EXTEND_PAD : CAIRO_EXTEND_REPEAT);  // else the edges fade
    cairo_set_operator(pen, cairoOperator(state_.mode));
    cairo_paint_with_alpha(pen, state_.alpha);
    cairo_restore(pen);
    cairo_surface_destroy(surface);
}

/// The four edges of three cells, the outer two as wide as the insets; narrower when there is no room.
static std::array<double, 4> cells(double from, double length, double before, double after) {
    // With a length of 30 and insets of 20 and 40, room is 0.5 and the edges are 0, 10, 10, 30:
    // the middle vanishes, and nothing overlaps.
    const double room = before + after > length ? length / (before + after) : 1;
    return {from, from + before * room, from + length - after * room, from + length};
}

/// Moves the edges of cells onto those of pixels: two cells that meet inside a pixel would each cover half of it, and leave a seam.
static std::array<double, 4> cellsOnPixels(cairo_t* pen, const std::array<double, 4>& edges, double CGPoint::*axis, CGPoint corner) {
    std::array<double, 4> moved;
    for (size_t i = 0; i < edges.size(); ++i) {
        // The transform needs both coordinates; the one that isn't asked for comes from the
        // corner.
        CGPoint point = corner;
        point.*axis = edges[i];
        cairo_user_to_device(pen, &point.x, &point.y);
        point = {std::floor(point.x + 0.5), std::floor(point.y + 0.5)};
        cairo_device_to_user(pen, &point.x, &point.y);
        moved[i] = point.*axis;
    }
    return moved.front() < moved.back() ? moved : edges;  // what is thinner than a pixel still shows
}

void CGContext::drawImage(const UIImage& image, const CGRect& rect) {
    const Bitmap& bitmap = *image.bitmap();
    const UIEdgeInsets& caps = image.capInsets();
    const CGSize size = image.size();
    if (size.isEmpty() || rect.isEmpty()) return;
    compose(true, [&] {
        const bool tiles = image.resizingMode() == UIImageResizingModeTile;
        // Without caps and tiles, or at its own size, the picture has no cells to stretch apart
        // and is drawn in one piece.
        if ((caps == UIEdgeInsets() && !tiles) || rect.size() == size) {
            cairo_save(sheet_->pen);
            const double scale = image.scale();
            // What is added last acts first: pixels are turned upright, then brought to the
            // rectangle. 100 pixels at scale 2 are 50 points; in a rectangle 100 wide the factor
            // is 100 / 50 / 2 = 1.
            concat(CGAffineTransform::scaling(rect.width / size.width / scale, rect.height / size.height / scale)
                       .then(CGAffineTransform::translation(rect.x, rect.y)));
            concat(turning(image.imageOrientation(), bitmap.width, bitmap.height));
            const CGRect whole(0, 0, bitmap.width, bitmap.height);
            // drawPicture clips before it snaps, so snapping here already puts its clip on the
            // same whole pixels as the picture.
            snapToPixels(sheet_->pen);
            drawPicture(bitmap, whole, whole, whole.size());
            cairo_restore(sheet_->pen);
            return;
        }
        // Caps are in points but the bitmap is cut by pixels: a cap of 5 at scale 2 takes 10 of
        // them. The cells in the rectangle keep to points.
        auto pixels = [&](double points) { return std::round(points * image.scale()); };
        const auto fromX = cells(0, bitmap.width, pixels(caps.left), pixels(caps.right));
        const auto fromY = cells(0, bitmap.height, pixels(caps.top), pixels(caps.bottom));
        const auto toX = cellsOnPixels(sheet_->pen, cells(rect.x, rect.width, caps.left, caps.right), &CGPoint::x, rect.origin());
        const auto toY = cellsOnPixels(sheet_->pen, cells(rect.y, rect.height, caps.top, caps.bottom), &CGPoint::y, rect.origin());
        for (size_t y = 0; y < 3; ++y)
            for (size_t x = 0; x < 3; ++x) {
                const CGRect part(fromX[x], fromY[y], fromX[x + 1] - fromX[x], fromY[y + 1] - fromY[y]);
                const CGRect place(toX[x], toY[y], toX[x + 1] - toX[x], toY[y + 1] - toY[y]);
                // Only the middle is repeated, at its natural size, and only along its own
                // direction; a tile as large as its place is stretched instead.
                const CGSize tile{tiles && x == 1 ? part.width / image.scale() : place.width,
                                  tiles && y == 1 ? part.height / image.scale() : place.height};
                drawPicture(bitmap, part, place, tile);
            }
    });
}

void CGContext::drawText(const NSAttributedString& text, const CGRect& rect, size_t maximumNumberOfLines) {
    const TextLayout layout(text, rect.width, maximumNumberOfLines);
    compose(false, [&] {
        for (auto& line : layout.lines()) {
            const double room = rect.width - line.width;
            // Whatever is neither centred nor set to the right starts at the left edge.
            const double indent = line.alignment == NSTextAlignmentCenter ? room / 2 : line.alignment == NSTextAlignmentRight ? room : 0;
            cairo_move_to(sheet_->pen, rect.x + indent, rect.y + line.baseline);
            shared<PangoTypesetter>().show(sheet_->pen, line.text);
        }
    });
}

void CGContext::drawThroughMask(const UIImage& mask, const CGRect& rect, const std::function<void()>& draw) {
    Sheet shape(sheet_->width(), sheet_->height()), layer(sheet_->width(), sheet_->height());
    drawOnLayer(shape, State(), [&] {
        if (!mask.bitmap()->isMask) return drawImage(mask, rect);
        auto lightness = std::make_shared<Bitmap>(*mask.bitmap());
        // A grey pixel has the same number in each component, so the lowest byte tells its
        // lightness. Spread over all four it becomes white with that alpha, premultiplied:
        // 0xff808080 turns into 0x80808080.
        for (uint32_t& pixel : lightness->pixels) pixel = (pixel & 255) * 0x01010101;
        drawImage(*make<UIImage>(std::move(lightness), mask.scale(), mask.imageOrientation()), rect);
    });
    // The layer begins as a copy of the sheet, so that blend modes in `draw` meet what is already
    // there. That is why it gets the present state, too.
    cairo_set_source_surface(layer.pen, sheet_->surface, 0, 0);
    cairo_paint(layer.pen);
    drawOnLayer(layer, state_, draw);

    // Where the mask is, the layer takes the place of what is there.
    cairo_t* pen = sheet_->pen;
    cairo_save(pen);
    cairo_identity_matrix(pen);
    cairo_set_source_rgba(pen, 0, 0, 0, 1);
    // First the sheet loses the mask's share, then the layer adds as much: under a mask of 0.25,
    // 0.8 on the sheet and 0.4 on the layer give 0.6 + 0.1 = 0.7.
    cairo_set_operator(pen, CAIRO_OPERATOR_DEST_OUT);
    cairo_mask_surface(pen, shape.surface, 0, 0);
    cairo_set_source_surface(pen, layer.surface, 0, 0);
    cairo_set_operator(pen, CAIRO_OPERATOR_ADD);
    cairo_mask_surface(pen, shape.surface, 0, 0);
    cairo_restore(pen);
}

void CGContext::drawAsOne(const CGRect& rect, double alpha, const std::function<void()>& draw) {
    saveState();
    clip(rect);
    cairo_push_group(sheet_->pen);
    // Inside the group the default state holds; the outer mode and alpha are applied once, to the
    // whole. `draw` has to restore whatever it saves, or the group can't be closed.
    const State outside = std::exchange(state_, State());
    draw();
    cairo_pop_group_to_source(sheet_->pen);
    cairo_set_operator(sheet_->pen, cairoOperator(outside.mode));
    cairo_paint_with_alpha(sheet_->pen, alpha * outside.alpha);
    // Brings back `state_` as well, which saveState put aside before the exchange.
    restoreState();
}

CGContext::Pixels CGContext::pixels() const {
    cairo_surface_flush(sheet_->surface);
    // Points into the sheet itself, so it is good only while the context lives.
    return {sheet_->row(0), sheet_->width(), sheet_->height()};
}

std::shared_ptr<UIImage> CGContext::image() const {
    if (!sheet_->width()) return nullptr;
    cairo_surface_flush(sheet_->surface);
    auto bitmap = std::make_shared<Bitmap>(sheet_->width(), sheet_->height());
    // Tells drawThroughMask to go by the lightness: a grey sheet starts opaque, so its alpha would
    // say nothing.
    bitmap->isMask = kind_ == Grey;
    for (int y = 0; y < bitmap->height; ++y) std::copy_n(sheet_->row(y), bitmap->width, &bitmap->pixels[size_t(y) * size_t(bitmap->width)]);
    return make<UIImage>(std::move(bitmap), scale_);
}

}  // namespace dulm
