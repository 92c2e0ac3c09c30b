#pragma once
#include "messages/speech/recognition.proto.h"

namespace dulm {

// What the service has heard, as text.

std::string stringByAppendingResultToPrefix(const MBZRecognitionEvent& event, const std::string& prefix);  // its best hypothesis
std::string partialResultString(const MBZRecognitionEvent& event);

struct PNTPartialText {
    std::string stable;    // up to the first part that the service may still take back
    std::string unstable;  // the rest
};
PNTPartialText partialPartsRankedByStability(const MBZRecognitionEvent& event);

}  // namespace dulm
