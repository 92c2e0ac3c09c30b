#pragma once
#include <functional>
#include <memory>
#include <vector>

#include "platform/base/geometry.h"
#include "platform/base/object.h"
#include "platform/base/result.h"
#include "platform/graphics/color.h"

namespace dulm {

/// Pixels, row after row from the top: each a number 0xAARRGGBB whose colours are already multiplied by the alpha.
struct Bitmap {
    static constexpr size_t mostPixels = 64'000'000;  // a quarter of a gigabyte; nothing larger is decoded or drawn

    int width = 0, height = 0;
    std::vector<uint32_t> pixels;
    bool isMask = false;  // a grey picture: as a mask its lightness counts, else a picture's alpha does

    Bitmap() = default;
    Bitmap(int width, int height) : width(width), height(height), pixels(size_t(width) * size_t(height)) {}
    static bool canBe(double width, double height) { return width >= 1 && height >= 1 && width * height <= mostPixels; }
    uint32_t at(int x, int y) const { return pixels[size_t(y) * size_t(width) + size_t(x)]; }
    uint32_t& at(int x, int y) { return pixels[size_t(y) * size_t(width) + size_t(x)]; }
};

enum UIImageOrientation {  // where the top of the stored picture ends up, and whether it is mirrored
    UIImageOrientationUp,
    UIImageOrientationDown,
    UIImageOrientationLeft,
    UIImageOrientationRight,
    UIImageOrientationUpMirrored,
    UIImageOrientationDownMirrored,
    UIImageOrientationLeftMirrored,
    UIImageOrientationRightMirrored
};

enum UIImageRenderingMode {
    UIImageRenderingModeAutomatic,  // as whoever shows it thinks right
    UIImageRenderingModeAlwaysOriginal,
    UIImageRenderingModeAlwaysTemplate  // only its shape counts, in the tint colour of the view that shows it
};

enum UIImageResizingMode { UIImageResizingModeTile, UIImageResizingModeStretch };

/// A picture that never changes. Its size in points is that of its pixels divided by the scale, as it stands upright.
class UIImage : public NSObject {
public:
    /// PNG, JPEG, plain TIFF or the first picture of a GIF. Pictures come from outside: what is cut, wrong or too large is an error.
    static Result<std::shared_ptr<UIImage>> imageWithData(const Data& data, double scale = 1);

    /// Prefers the finer picture beside it that suits the screen: "icon@2x.png" for "icon.png". Null when there is none.
    static std::shared_ptr<UIImage> imageWithContentsOfFile(const std::string& path);
    static std::shared_ptr<UIImage> imageNamed(const std::string& name);  // "icon", among the program's resources

    explicit UIImage(std::shared_ptr<const Bitmap> bitmap, double scale = 1, UIImageOrientation orientation = UIImageOrientationUp)
        : bitmap_(std::move(bitmap)), scale_(scale), orientation_(orientation) {}

    const std::shared_ptr<const Bitmap>& bitmap() const { return bitmap_; }
    double scale() const { return scale_; }
    UIImageOrientation imageOrientation() const { return orientation_; }
    CGSize size() const;

    /// What lies inside the insets is repeated or stretched when the image is drawn in another size; the border keeps its width.
    std::shared_ptr<UIImage> resizableImageWithCapInsets(const UIEdgeInsets& insets,
                                                         UIImageResizingMode mode = UIImageResizingModeTile) const;
    UIImageResizingMode resizingMode() const { return traits_.resizingMode; }
    const UIEdgeInsets& capInsets() const { return traits_.capInsets; }

    // What views that show the picture go by.
    std::shared_ptr<UIImage> imageWithRenderingMode(UIImageRenderingMode mode) const;
    UIImageRenderingMode renderingMode() const { return traits_.renderingMode; }
    std::shared_ptr<UIImage> imageFlippedForRightToLeftLayoutDirection() const;  // mirrored where people read from the right
    bool flipsForRightToLeftLayoutDirection() const { return traits_.flipsForRightToLeft; }

    std::shared_ptr<UIImage> imageScaledToSize(CGSize size, double scale) const;  // null for an empty size
    std::shared_ptr<UIImage> imageWithTintColor(const UIColor& color) const;      // its shape in that colour

    Result<Data> pngRepresentation(bool quickly = false) const;  // quickly: for somebody who reads it at once, and larger
    Result<Data> jpegRepresentation(double quality) const;       // 0 to 1; what is transparent becomes white

private:
    struct Traits {
        UIEdgeInsets capInsets;
        UIImageResizingMode resizingMode = UIImageResizingModeStretch;
        UIImageRenderingMode renderingMode = UIImageRenderingModeAutomatic;
        bool flipsForRightToLeft = false;
    };
    std::shared_ptr<UIImage> withTraits(Traits traits) const;
    std::shared_ptr<const Bitmap> upright() const;
    std::shared_ptr<const Bitmap> bitmap_;
    double scale_;
    UIImageOrientation orientation_;
    Traits traits_;
};

}  // namespace dulm
