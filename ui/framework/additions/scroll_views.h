#pragma once
#include "platform/ui/scroll_view.h"

namespace dulm {

// Small things for any scroll view. Main thread.

void setContentSizeAndPreserveOffset(UIScrollView& scrollView, CGSize size);  // its delegate hears of no scrolling
CGPoint centerPointUsingContentOffsets(const UIScrollView& scrollView);

// A tap on the status bar works only while a single scroll view wants it. Of those that take part here, it is the last one that was
// allowed; when that one gives up or goes, the one before has it back as soon as anybody calls.
void startManagingScrollsToTop(UIScrollView& scrollView);
void allowScrollsToTop(UIScrollView& scrollView, bool allow);
inline void stopManagingScrollsToTop(UIScrollView& scrollView) { allowScrollsToTop(scrollView, false); }
void replaceManagedScrollsToTopWithScrollView(UIScrollView& scrollView, UIScrollView& other);
void suspendScrollsToTop();  // while something with a scroll view of its own lies over them
void resumeScrollsToTop();

}  // namespace dulm
