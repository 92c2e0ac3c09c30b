#pragma once
#include <algorithm>
#include <span>
#include <vector>

#include "net/webp/bool_reader.h"
#include "net/webp/decode_status.h"
#include "net/webp/vp8_tables.h"

namespace net::webp {

/// A status, and for a developer the reason.
struct Vp8Outcome {
    DecodeStatus status = DecodeStatus::kOk;
    const char* error_message = "OK";
};

/// What a lossy frame says before its first macroblock.
struct Vp8Headers {
    static constexpr int kSegments = 4;
    enum FilterType { kNoFilter, kSimpleFilter, kNormalFilter };

    int width = 0, height = 0;
    int mb_w = 0, mb_h = 0;  // in macroblocks

    // Macroblocks may be sorted into segments, each with its own quantiser and filter level.
    bool segmentation_enabled = false, update_mb_segmentation_map = false;
    bool segment_feature_mode = true;  // the values stand alone, rather than being added to the frame's
    int quantizer_update_value[kSegments] = {}, loop_filter_update_value[kSegments] = {};
    uint8_t mb_segment_tree_probs[3] = {255, 255, 255};

    FilterType filter_type = kNoFilter;
    int loop_filter_level = 0, sharpness_level = 0;
    int ref_frame_delta[4] = {}, mb_mode_delta[4] = {};

    struct Steps {
        int dc = 0, ac = 0;
    };
    struct Quantiser {
        Steps luma, second_order, chroma;
        int chroma_ac_index = 0;  // of the step; below 0 it counts as 0
    } quant[kSegments];

    CoefficientProbabilities probabilities = {};
    bool mb_no_coeff_skip = false;
    int prob_skip_false = 0;

    /// Counted from the frame's first byte, because the bytes may move while more arrive.
    struct Partition {
        size_t offset = 0, size = 0;
        std::span<const uint8_t> In(std::span<const uint8_t> frame) const {
            return frame.subspan(offset, std::min(size, frame.size() - offset));
        }
    };
    Partition first_partition;
    std::vector<Partition> token_partitions;  // the last one takes all that comes
};

/// Leaves `modes` at the first macroblock of the first partition. kNeedMoreData and kPaused: try again with more of the frame.
Vp8Outcome ParseFrameHeaders(std::span<const uint8_t> frame, Vp8Headers& headers, BoolReader& modes);

}  // namespace net::webp
