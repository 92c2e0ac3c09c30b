#include "platform/graphics/image_source.h"

// Pictures come from servers and from other people: whatever the bytes are, there is a picture or an error.
constexpr char gif[] =
    "GIF89a\1\0\4\0\x91\0\0"
    "\xff\0\0"
    "\0\0\xff"
    "\0\xff\0"
    "\0\0\0"
    "!\xf9\4\1\0\0\2\0"
    ",\0\0\0\0\1\0\4\0@"
    "\2\3\x44\4\5\0"
    ",\0\0\0\0\1\0\4\0@"
    "\2\3\x44\4\5\0"
    ";";

static const char tiff[] =
    "II*\0\10\0\0\0\7\0"
    "\0\1\4\0\1\0\0\0\1\0\0\0\1\1\4\0\1\0\0\0\1\0\0\0\3\1\4\0\1\0\0\0\1\0\0\0"
    "\6\1\4\0\1\0\0\0\2\0\0\0\21\1\4\0\1\0\0\0\136\0\0\0\25\1\4\0\1\0\0\0\3\0\0\0"
    "\27\1\4\0\1\0\0\0\3\0\0\0\1\2\3";

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    static const std::vector<std::string> beginnings = [] {
        auto bitmap = std::make_shared<dulm::Bitmap>(5, 3);
        for (size_t i = 0; i < bitmap->pixels.size(); ++i) bitmap->pixels[i] = 0xff000000 | uint32_t(i * 0x123456);
        auto image = dulm::make<dulm::UIImage>(bitmap);
        return std::vector<std::string>{"", image->pngRepresentation()->string(), image->jpegRepresentation(0.5)->string(),
                                        std::string(gif, sizeof gif - 1), std::string(tiff, sizeof tiff - 1)};
    }();
    if (size == 0) return 0;
    // The first byte says which picture is spoilt, the next two where the rest is put.
    std::string file = beginnings[bytes[0] % beginnings.size()];
    const size_t at = file.empty() || size < 3 ? 0 : (bytes[1] * 256u + bytes[2]) % file.size();
    file.replace(at, std::min(size - 1, file.size() - at), std::string(reinterpret_cast<const char*>(bytes) + 1, size - 1));
    (void)dulm::UIImage::imageWithData(dulm::Data(file));
    const auto source = dulm::make<dulm::CGImageSource>(dulm::Data(file));
    if (source->count() > 1) (void)source->imageAtIndex(1);
    return 0;
}
