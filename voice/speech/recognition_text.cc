/*
 * Turns recognition events into text: final results by their first hypothesis, partial ones by
 * joining their parts in the order of the event.
 */
#include "voice/speech/recognition_text.h"

namespace dulm {

constexpr double leastStabilityOfStableText = 0.9;

std::string stringByAppendingResultToPrefix(const MBZRecognitionEvent& event, const std::string& prefix) {
    const auto hypotheses = event.result()->hypothesisArray();
    // No space is put between prefix and text.
    return hypotheses.empty() ? prefix : prefix + hypotheses[0]->text();
}

std::string partialResultString(const MBZRecognitionEvent& event) {
    const PNTPartialText text = partialPartsRankedByStability(event);
    return text.stable + text.unstable;
}

PNTPartialText partialPartsRankedByStability(const MBZRecognitionEvent& event) {
    PNTPartialText text;
    bool isStable = true;
    for (auto&& part : event.partialResult()->partArray()) {
        // Once false, this stays false, so the stable text is an unbroken beginning and stable +
        // unstable keeps the order of the parts.
        isStable = isStable && part->stability() >= leastStabilityOfStableText;
        (isStable ? text.stable : text.unstable) += part->text();
    }
    return text;
}

}  // namespace dulm
