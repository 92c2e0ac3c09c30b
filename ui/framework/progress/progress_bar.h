#pragma once
#include "platform/ui/view.h"

namespace dulm {

enum JEUProgressBarStyle : int64_t { JEUProgressBarStyleImage, JEUProgressBarStyleFlat };

/// The thin bar under a header while something loads. It shows what it is told, or creeps towards the end by itself; once there, it
/// fades and hides. Hidden at first. Main thread.
class JEUProgressBar : public UIView {
public:
    explicit JEUProgressBar(int64_t style);  // any other number: no bar

    static double width();  // of the picture that is stretched
    static constexpr double height() { return 2; }
    static double offsetFromHeaderBottom();
    static constexpr double animationDuration() { return 0.25; }

    const std::shared_ptr<UIView>& barView() const { return barView_; }
    void setBarColor(const UIColor& color);  // only of a flat one
    CGSize intrinsicContentSize() const override;

    double progressStart = 0;  // it never goes back further
    double progress() const { return progress_; }
    void resetAndShow();
    void setProgress(double progress);          // animated; at exactly 1 the bar fades out
    void setAbsoluteProgress(double progress);  // at once, and it stays
    void resizeForNewWidth() { setProgress(progress_); }
    void completeAndHide();
    void fadeOutBar();

    /// Each step goes a part of the way that is left: the higher the speed, the smaller. Runs that overlap both push the bar on.
    void beginAsymptoticBarProgress() { beginAsymptoticBarProgressWithBarSpeed(5, 4); }
    void beginAsymptoticBarProgressWithBarSpeed(double speed, double maxLifetime);
    void updateAsymptoticBarProgressWithBarSpeed(double speed);

private:
    void animateUpdateProgressBar();
    void later(double seconds, LoopMode mode, void (JEUProgressBar::*step)());
    void placeBar(double width, double alpha);
    double barWidth() const;

    const int64_t style_;
    std::shared_ptr<UIView> barView_;
    double progress_ = 0, progressBarSpeed_ = 0;
    std::vector<std::shared_ptr<Timer>> pending_;
};

}  // namespace dulm
