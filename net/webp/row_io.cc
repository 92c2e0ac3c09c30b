/*
 * Turns decoder options into the crop window, output size and smoothing choices of a RowIo, and
 * compares a buffer with the result. The picture's width and height must be in the RowIo
 * beforehand, and the options applied before FitsOutput is asked.
 */
#include "net/webp/row_io.h"

#include "net/webp/rescaler.h"

namespace net::webp {

bool ApplyOptionsToIo(const DecoderOptions* options, RowIo& io, OutputColorMode source_mode) {
    const DecoderOptions given = options ? *options : DecoderOptions();
    int64_t x = 0, y = 0, width = io.width, height = io.height;
    if (given.crop_on) {
        // ~1 clears the lowest bit, so 3 becomes 2: a chroma sample spans two pixels each way. ~0
        // changes nothing.
        const int32_t steps = IsRgbMode(source_mode) ? ~0 : ~1;
        x = given.crop_x0 & steps;
        y = given.crop_y0 & steps;
        width = given.crop_w;
        height = given.crop_h;
        if (x < 0 || y < 0 || width <= 0 || height <= 0 || x + width > io.width || y + height > io.height) return false;
    }
    io.crop_x0 = int32_t(x);
    io.crop_x1 = int32_t(x + width);
    io.crop_y0 = int32_t(y);
    io.crop_y1 = int32_t(y + height);

    io.skip_loop_filter = given.skip_loop_filter;
    io.smooth_chroma = !given.point_sampled_chroma;
    io.scale_on = given.scale_on;
    if (io.scale_on) {
        io.out_w = given.out_w;
        io.out_h = given.out_h;
        // Proportions follow the cropped part, not the whole picture.
        if (!GetScaledDimensions(int32_t(width), int32_t(height), io.out_w, io.out_h)) return false;
        // Much smaller, nobody sees what these would smooth.
        io.skip_loop_filter = io.out_w < io.width * 3 / 4 && io.out_h < io.height * 3 / 4;
        io.smooth_chroma = false;
    }
    return true;
}

bool FitsOutput(const RowIo& io, const OutputBuffer& output) {
    const int32_t width = io.scale_on ? io.out_w : io.crop_x1 - io.crop_x0;
    const int32_t height = io.scale_on ? io.out_h : io.crop_y1 - io.crop_y0;
    // The size must match exactly; a larger buffer is refused too.
    return output.width == width && output.height == height && CheckOutputBuffer(output) == DecodeStatus::kOk;
}

}  // namespace net::webp
