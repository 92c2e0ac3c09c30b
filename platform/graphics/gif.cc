#include <gif_lib.h>

#include "platform/graphics/codecs.h"

namespace dulm {

namespace {
struct CloseGif {
    void operator()(GifFileType* gif) const { DGifCloseFile(gif, nullptr); }
};
using Gif = std::unique_ptr<GifFileType, CloseGif>;
}  // namespace

static std::string reason(int code) {
    const char* text = GifErrorString(code);
    return text ? text : "it ends too early";
}

/// Reads on to the first picture. Says which colour is transparent, or -1.
static bool findPicture(GifFileType& gif, int& transparent) {
    for (GifRecordType kind; DGifGetRecordType(&gif, &kind) == GIF_OK;) {
        if (kind == IMAGE_DESC_RECORD_TYPE) return DGifGetImageDesc(&gif) == GIF_OK;
        if (kind == TERMINATE_RECORD_TYPE) return false;
        if (kind != EXTENSION_RECORD_TYPE) continue;
        int code = 0;
        GifByteType* block = nullptr;
        if (DGifGetExtension(&gif, &code, &block) != GIF_OK) return false;
        while (block) {
            GraphicsControlBlock control;
            if (code == GRAPHICS_EXT_FUNC_CODE && DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK)
                transparent = control.TransparentColor;
            if (DGifGetExtensionNext(&gif, &block) != GIF_OK) return false;
        }
    }
    return false;
}

Result<Bitmap> bitmapFromGif(const Data& data) {
    std::string_view unread = data.view();
    int error = 0;
    const Gif gif(DGifOpen(
        &unread,
        [](GifFileType* gif, GifByteType* to, int count) {
            auto& unread = *static_cast<std::string_view*>(gif->UserData);
            const size_t taken = unread.copy(reinterpret_cast<char*>(to), size_t(count));
            unread.remove_prefix(taken);
            return int(taken);
        },
        &error));
    if (!gif) return imageError(reason(error));
    int transparent = NO_TRANSPARENT_COLOR;
    if (!findPicture(*gif, transparent)) return imageError(reason(gif->Error));

    const GifImageDesc& picture = gif->Image;
    const ColorMapObject* colors = picture.ColorMap ? picture.ColorMap : gif->SColorMap;
    if (!colors) return imageError("it has no colours");
    const int width = std::max(gif->SWidth, picture.Left + picture.Width), height = std::max(gif->SHeight, picture.Top + picture.Height);
    if (!Bitmap::canBe(width, height) || picture.Width < 1 || picture.Height < 1) return imageError("it is empty or too large");

    Bitmap bitmap(width, height);
    std::vector<GifPixelType> row(size_t(picture.Width));
    // An interlaced picture comes in four passes, each with its first row and step.
    constexpr std::pair<int, int> passes[] = {{0, 8}, {4, 8}, {2, 4}, {1, 2}}, atOnce[] = {{0, 1}};
    for (auto [first, step] :
         picture.Interlace ? std::span<const std::pair<int, int>>(passes) : std::span<const std::pair<int, int>>(atOnce)) {
        for (int y = first; y < picture.Height; y += step) {
            if (DGifGetLine(gif.get(), row.data(), picture.Width) != GIF_OK) return imageError(reason(gif->Error));
            uint32_t* to = &bitmap.pixels[size_t(picture.Top + y) * size_t(width) + size_t(picture.Left)];
            for (const GifPixelType index : row) {
                const bool visible = index != transparent && index < colors->ColorCount;
                const GifColorType color = visible ? colors->Colors[index] : GifColorType{};
                *to++ = visible ? premultiplied(color.Red, color.Green, color.Blue, 255) : 0;
            }
        }
    }
    return bitmap;
}

}  // namespace dulm
