/*
 * Reads GIF files with giflib out of bytes in memory. `GifReader::File` steps through the records:
 * `findPicture` stops at a picture's description, and that picture's pixels must then be painted
 * or skipped before the next search. `contentsOf` skips them, to gather delays and the loop count
 * cheaply, while `next` paints them and returns a whole canvas for each call. Between calls
 * `canvas_` holds what the next picture is painted over, which depends on the disposal that the
 * last one asked for.
 */
#include <gif_lib.h>

#include "platform/graphics/codecs.h"

namespace dulm {

constexpr int loopBlockSize = 3, loopBlockId = 1;  // the id, and the count in two bytes
constexpr size_t applicationNameSize = 11;

struct GifReader::File {
    explicit File(Data bytes) : data(std::move(bytes)), unread(data.view()), gif(DGifOpen(this, read, &openError)) {}
    ~File() {
        if (gif) DGifCloseFile(gif, nullptr);
    }
    static int read(GifFileType* gif, GifByteType* to, int count);
    bool findPicture();
    bool readExtension();
    bool skipPixels();
    bool paintPixels(Bitmap& canvas);
    NSError error() const;

    // The order of the members matters. `unread` looks into `data`, and `DGifOpen` already calls
    // `read` and may write `openError`, so these three must be set up before `gif`.
    const Data data;
    std::string_view unread;
    int openError = 0;
    GifFileType* const gif;
    std::optional<GraphicsControlBlock> control;  // of the picture that was found last
    std::optional<uint64_t> loopCount;
};

int GifReader::File::read(GifFileType* gif, GifByteType* to, int count) {
    auto& unread = static_cast<File*>(gif->UserData)->unread;
    const size_t taken = unread.copy(reinterpret_cast<char*>(to), size_t(count));
    unread.remove_prefix(taken);
    return int(taken);
}

// giflib has no text for code 0, which is what remains when the file ends in good order but holds
// no further picture; the fallback covers that.
NSError GifReader::File::error() const {
    const char* text = GifErrorString(gif ? gif->Error : openError);
    return imageError(text ? text : "it ends too early");
}

bool GifReader::File::findPicture() {
    // A control block holds for the one picture that follows it, so the last one's must not
    // linger.
    control.reset();
    for (GifRecordType kind; gif && DGifGetRecordType(gif, &kind) == GIF_OK;) {
        if (kind == IMAGE_DESC_RECORD_TYPE) return DGifGetImageDesc(gif) == GIF_OK;
        if (kind == TERMINATE_RECORD_TYPE || (kind == EXTENSION_RECORD_TYPE && !readExtension())) return false;
    }
    return false;
}

bool GifReader::File::readExtension() {
    int code = 0;
    GifByteType* block = nullptr;  // its length, then its bytes
    if (DGifGetExtension(gif, &code, &block) != GIF_OK) return false;
    const bool isOfApplication = code == APPLICATION_EXT_FUNC_CODE && block && block[0] == applicationNameSize;
    while (block) {
        GraphicsControlBlock found;
        if (code == GRAPHICS_EXT_FUNC_CODE && DGifExtensionToGCB(block[0], block + 1, &found) == GIF_OK) control = found;
        // The low byte comes first: bytes 5 and 1 give 5 + 256 = 261. The first count found is
        // kept.
        if (isOfApplication && !loopCount && block[0] == loopBlockSize && block[1] == loopBlockId) loopCount = block[2] | block[3] << 8;
        if (DGifGetExtensionNext(gif, &block) != GIF_OK) return false;
    }
    return true;
}

bool GifReader::File::skipPixels() {
    int codeSize = 0;
    GifByteType* block = nullptr;
    // Walks over the compressed blocks without unpacking them, which leaves the file at the next
    // record.
    if (DGifGetCode(gif, &codeSize, &block) != GIF_OK) return false;
    while (block)
        if (DGifGetCodeNext(gif, &block) != GIF_OK) return false;
    return true;
}

/// What lies outside the canvas is read and dropped.
bool GifReader::File::paintPixels(Bitmap& canvas) {
    const GifImageDesc& picture = gif->Image;
    const ColorMapObject& colors = picture.ColorMap ? *picture.ColorMap : *gif->SColorMap;
    // `NO_TRANSPARENT_COLOR` is -1, which no index from a row can equal.
    const int transparent = control ? control->TransparentColor : NO_TRANSPARENT_COLOR;
    std::vector<GifPixelType> row(size_t(picture.Width));
    // An interlaced picture comes in four passes, each with its first row and step.
    using Passes = std::vector<std::pair<int, int>>;
    for (auto [first, step] : picture.Interlace ? Passes{{0, 8}, {4, 8}, {2, 4}, {1, 2}} : Passes{{0, 1}}) {
        for (int y = first; y < picture.Height; y += step) {
            // The decoder hands rows out in order, so a row must be fetched before it can be
            // passed over.
            if (DGifGetLine(gif, row.data(), picture.Width) != GIF_OK) return false;
            if (picture.Top + y >= canvas.height) continue;
            for (int x = 0; x < std::min(picture.Width, canvas.width - picture.Left); ++x) {
                const int index = row[size_t(x)];
                if (index == transparent || index >= colors.ColorCount) continue;
                const GifColorType color = colors.Colors[index];
                canvas.at(picture.Left + x, picture.Top + y) = premultiplied(color.Red, color.Green, color.Blue, 255);
            }
        }
    }
    return true;
}

GifReader::Contents GifReader::contentsOf(const Data& data) {
    File file(data);
    Contents contents;
    // A picture counts once its pixels were skipped to the end, so a file cut off inside one still
    // gives those before it. Delays are in hundredths of a second: 25 becomes 0.25.
    while (file.findPicture() && file.skipPixels())
        contents.delays.push_back(file.control ? std::optional(file.control->DelayTime / 100.0) : std::nullopt);
    contents.loopCount = file.loopCount;
    return contents;
}

GifReader::GifReader(Data data) : file_(std::make_unique<File>(std::move(data))) {}
GifReader::~GifReader() = default;

// Clears to transparent, not to the background colour that the file names.
static void clearPlaceOf(const GifImageDesc& picture, Bitmap& canvas) {
    for (int y = picture.Top; y < std::min(picture.Top + picture.Height, canvas.height); ++y)
        for (int x = picture.Left; x < std::min(picture.Left + picture.Width, canvas.width); ++x) canvas.at(x, y) = 0;
}

Result<Bitmap> GifReader::next(size_t mostPixels) {
    if (!file_->findPicture()) return file_->error();
    const GifFileType& gif = *file_->gif;
    const GifImageDesc& picture = gif.Image;
    if (!picture.ColorMap && !gif.SColorMap) return imageError("it has no colours");
    // A picture may stick out of the screen that the file declares: on a screen 10 wide, one that
    // is 8 wide and starts at 5 needs 13.
    const int width = std::max(gif.SWidth, picture.Left + picture.Width), height = std::max(gif.SHeight, picture.Top + picture.Height);
    if (!isWithin(mostPixels, width, height) || picture.Width < 1 || picture.Height < 1) return imageError("it is empty or too large");

    // The first picture settles the size of the canvas; `paintPixels` cuts off later ones that
    // reach further.
    if (canvas_.pixels.empty()) canvas_ = Bitmap(width, height);
    Bitmap shown = canvas_;
    if (!file_->paintPixels(shown)) return file_->error();
    const int disposal = file_->control ? file_->control->DisposalMode : DISPOSAL_UNSPECIFIED;
    // The painting went to a copy, so for `DISPOSE_PREVIOUS` it is enough to leave `canvas_`
    // alone.
    if (disposal != DISPOSE_PREVIOUS) canvas_ = shown;
    if (disposal == DISPOSE_BACKGROUND) clearPlaceOf(picture, canvas_);
    return shown;
}

}  // namespace dulm
