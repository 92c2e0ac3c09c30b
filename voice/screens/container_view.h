#pragma once
#include "ui/kit/core/button.h"
#include "voice/screens/streaming_text_view.h"

namespace dulm {

/// The white ground of a voice-search screen: the words at the top, and a button in each of the lower corners. Main thread.
class PNTVoiceSearchContainerView : public UIView {
public:
    explicit PNTVoiceSearchContainerView(const CGRect& frame = {});
    const std::shared_ptr<BWLButton> closeButton, languageButton;

    const std::shared_ptr<PNTStreamingTextView>& streamingTextView() const { return streamingTextView_; }
    void setStreamingTextView(std::shared_ptr<PNTStreamingTextView> view);
    double streamingTextViewMaxHeight = 0, streamingTextViewTopPadding;

    void layoutSubviews() override;

private:
    static std::shared_ptr<BWLButton> createFlatButtonWithImageName(const std::string& name);
    std::shared_ptr<PNTStreamingTextView> streamingTextView_;
};

}  // namespace dulm
