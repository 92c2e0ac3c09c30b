/*
 * Turns JPEG files into bitmaps and back through libjpeg. Each direction has a public function
 * that owns the error record, the row buffer and the result, and an inner one (`decode`, `encode`)
 * that drives the library between `setjmp` and the destroy call. A failure inside the library
 * writes its message into the shared `Errors`, jumps to the `setjmp` branch, and leaves the public
 * function as an image error.
 */
#include <csetjmp>
#include <cstdio>

#include <jerror.h>
#include <jpeglib.h>

#include "platform/graphics/codecs.h"

namespace dulm {

namespace {
/// The library reports by calling back and must not be returned to: it is left by a jump. So the functions that call
/// `setjmp` own nothing that needs a destructor; their callers do.
struct Errors : jpeg_error_mgr {
    std::jmp_buf leave;
    char message[JMSG_LENGTH_MAX] = "";

    // Starts from the library's own handlers and then replaces two of them, so the call to
    // `jpeg_std_error` must come first.
    Errors() {
        jpeg_std_error(this);
        error_exit = [](j_common_ptr jpeg) {
            auto* errors = static_cast<Errors*>(jpeg->err);
            errors->format_message(jpeg, errors->message);
            std::longjmp(errors->leave, 1);
        };
        emit_message = [](j_common_ptr jpeg, int level) {
            const int code = jpeg->err->msg_code;
            // The library would fill the missing part with grey. (Some cameras leave out only the mark of the end.)
            if (level < 0 && (code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE)) jpeg->err->error_exit(jpeg);
        };
    }
};

/// Reads the numbers of a camera's notes, in either byte order; what lies outside reads as 0.
struct CameraNotes {
    const uint8_t* bytes;
    size_t size;
    bool littleEndian;
    unsigned read(size_t at, int count) const {
        unsigned value = 0;
        if (at + size_t(count) > size) return 0;
        // The highest byte is taken first. With the little-endian bytes 12 01, the last one gives
        // 0x01, and then 0x01 << 8 | 0x12 makes 0x112.
        for (int i = 0; i < count; ++i) value = value << 8 | bytes[at + size_t(littleEndian ? count - 1 - i : i)];
        return value;
    }
};
}  // namespace

static UIImageOrientation orientationIn(const jpeg_decompress_struct& jpeg) {
    constexpr size_t header = 6;  // "Exif" and two zero bytes
    constexpr unsigned orientationTag = 0x112;
    constexpr UIImageOrientation meanings[] = {
        UIImageOrientationUp,           UIImageOrientationUp,           UIImageOrientationUpMirrored, UIImageOrientationDown,
        UIImageOrientationDownMirrored, UIImageOrientationLeftMirrored, UIImageOrientationRight,      UIImageOrientationRightMirrored,
        UIImageOrientationLeft};
    for (auto* marker = jpeg.marker_list; marker; marker = marker->next) {
        if (marker->data_length < header + 8 || std::memcmp(marker->data, "Exif\0\0", header) != 0) continue;
        const CameraNotes notes{marker->data + header, marker->data_length - header, marker->data[header] == 'I'};
        // Offsets count from the byte-order letters, which is why `notes` begins after the header.
        // The four bytes at 4 say where the list is: a two-byte count, then entries of twelve
        // bytes with the tag at 0 and the value at 8.
        const size_t list = notes.read(4, 4);
        const unsigned entries = notes.read(list, 2);
        for (unsigned i = 0; i < entries; ++i) {
            const size_t entry = list + 2 + 12 * size_t(i);
            const unsigned value = notes.read(entry + 8, 2);
            // Value 6 gives `UIImageOrientationRight`; 0 counts as upright, and 9 or more is
            // passed over.
            if (notes.read(entry, 2) == orientationTag && value < std::size(meanings)) return meanings[value];
        }
    }
    return UIImageOrientationUp;
}

constexpr int mostScans = 200;  // cameras and websites use about ten

/// Called now and then while the picture is read. Each scan of a few bytes costs a pass over all of it.
static void limitScans(j_common_ptr jpeg) {
    const int scan = reinterpret_cast<j_decompress_ptr>(jpeg)->input_scan_number;
    // This doesn't return: it ends in `error_exit`, which jumps back into `decode`.
    if (scan > mostScans) ERREXIT1(jpeg, JERR_BAD_SCAN_SCRIPT, scan);
}

static bool decode(const Data& data, size_t mostPixels, Errors& errors, std::vector<uint8_t>& row, Bitmap& bitmap,
                   UIImageOrientation& orientation) {
    jpeg_decompress_struct jpeg{};
    jpeg.err = &errors;
    // `setjmp` returns 0 at first and 1 when an error jumps here. `jpeg` is zeroed before, so
    // destroying it works even if creating it failed.
    if (setjmp(errors.leave)) {
        jpeg_destroy_decompress(&jpeg);
        return false;
    }
    jpeg_create_decompress(&jpeg);
    // Set only after creating, which clears the structure except for a few fields such as `err`.
    jpeg_progress_mgr progress{};
    progress.progress_monitor = limitScans;
    jpeg.progress = &progress;
    // Must be asked for before the header is read, or the library drops the camera's notes.
    jpeg_save_markers(&jpeg, JPEG_APP0 + 1, 0xffff);
    jpeg_mem_src(&jpeg, data.bytes(), data.size());
    jpeg_read_header(&jpeg, true);
    // Checked as soon as the header gives the size, before memory for the pixels is taken.
    if (!isWithin(mostPixels, jpeg.image_width, jpeg.image_height)) ERREXIT1(&jpeg, JERR_IMAGE_TOO_BIG, JPEG_MAX_DIMENSION);
    orientation = orientationIn(jpeg);
    // The library turns YCCK into CMYK but neither into RGB, so the loop below does the last step.
    const bool isInk = jpeg.jpeg_color_space == JCS_CMYK || jpeg.jpeg_color_space == JCS_YCCK;
    jpeg.out_color_space = isInk ? JCS_CMYK : JCS_RGB;
    jpeg_start_decompress(&jpeg);
    bitmap = Bitmap(int(jpeg.output_width), int(jpeg.output_height));
    row.resize(size_t(jpeg.output_width) * size_t(jpeg.output_components));
    uint32_t* pixel = bitmap.pixels.data();
    while (jpeg.output_scanline < jpeg.output_height) {
        uint8_t* from = row.data();
        jpeg_read_scanlines(&jpeg, &from, 1);
        for (unsigned x = 0; x < jpeg.output_width; ++x, from += jpeg.output_components) {
            // With a stored first ink of 200 and black of 128 the result is 200 * 128 / 255 = 100;
            // for RGB the factor 255 changes nothing.
            const unsigned light = isInk ? from[3] : 255;  // inks are stored the other way round
            *pixel++ = 0xff000000 | from[0] * light / 255 << 16 | from[1] * light / 255 << 8 | from[2] * light / 255;
        }
    }
    jpeg_finish_decompress(&jpeg);
    jpeg_destroy_decompress(&jpeg);
    return true;
}

Result<Bitmap> bitmapFromJpeg(const Data& data, size_t mostPixels, UIImageOrientation& orientation) {
    Errors errors;
    std::vector<uint8_t> row;
    Bitmap bitmap;
    if (!decode(data, mostPixels, errors, row, bitmap, orientation)) return imageError(errors.message);
    return bitmap;
}

static bool encode(const Bitmap& bitmap, int percent, Errors& errors, std::vector<uint8_t>& row, unsigned char*& file,
                   unsigned long& size) {
    jpeg_compress_struct jpeg{};
    jpeg.err = &errors;
    if (setjmp(errors.leave)) {
        jpeg_destroy_compress(&jpeg);
        return false;
    }
    jpeg_create_compress(&jpeg);
    jpeg_mem_dest(&jpeg, &file, &size);
    jpeg.image_width = unsigned(bitmap.width);
    jpeg.image_height = unsigned(bitmap.height);
    jpeg.input_components = 3;
    jpeg.in_color_space = JCS_RGB;
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, percent, true);
    jpeg_start_compress(&jpeg, true);
    const uint32_t* pixel = bitmap.pixels.data();
    while (jpeg.next_scanline < jpeg.image_height) {
        uint8_t* to = row.data();
        for (int x = 0; x < bitmap.width; ++x, ++pixel) {
            // Colours are premultiplied, so adding what alpha lacks lays the pixel on white:
            // 0x80800000 has `white` 127 and becomes 255, 127, 127.
            const unsigned white = 255 - (*pixel >> 24);
            for (const int shift : {16, 8, 0}) *to++ = uint8_t(std::min(255u, (*pixel >> shift & 255) + white));
        }
        to = row.data();
        jpeg_write_scanlines(&jpeg, &to, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    return true;
}

Result<Data> jpegFromBitmap(const Bitmap& bitmap, int percent) {
    Errors errors;
    // `encode` fills this row without resizing it, so it needs three bytes for each pixel of the
    // width.
    std::vector<uint8_t> row(size_t(bitmap.width) * 3);
    unsigned char* file = nullptr;
    unsigned long size = 0;
    const bool encoded = encode(bitmap, percent, errors, row, file, size);
    const Data result = encoded ? Data(file, size) : Data();
    std::free(file);
    if (!encoded) return imageError(errors.message);
    return result;
}

}  // namespace dulm
