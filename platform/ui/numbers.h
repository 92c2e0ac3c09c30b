/*
 * Gives names to the numbers that views, controls, the screen and controllers exchange. Some enums
 * are sets of flags, powers of two to be joined with |; others are plain choices, of which one
 * holds at a time. Joining two flags yields an unsigned number, not the enum, so it takes a cast
 * to get back to the type.
 */
#pragma once

// The numbers of the phone's system. Applications store them, add them up and write them as they are, so none may change.
// (Alignments and line breaks of text: platform/graphics/attributed_string.h.)

namespace dulm {

// Views

enum UIViewAutoresizing : unsigned {  // what gives way when the superview changes its size
    // Flags: width and height together are 2 + 16 = 18.
    UIViewAutoresizingNone = 0,
    UIViewAutoresizingFlexibleLeftMargin = 1,
    UIViewAutoresizingFlexibleWidth = 2,
    UIViewAutoresizingFlexibleRightMargin = 4,
    UIViewAutoresizingFlexibleTopMargin = 8,
    UIViewAutoresizingFlexibleHeight = 16,
    UIViewAutoresizingFlexibleBottomMargin = 32
};

enum UIRectEdge : unsigned {
    UIRectEdgeNone = 0,
    UIRectEdgeTop = 1,
    UIRectEdgeLeft = 2,
    UIRectEdgeBottom = 4,
    UIRectEdgeRight = 8,
    UIRectEdgeAll = 15
};

// The order matters beyond this enum: the animation options below carry these values shifted by 16
// bits, so EaseOut, which is 2 here, is 2 << 16 there.
enum UIViewAnimationCurve {
    UIViewAnimationCurveEaseInOut,
    UIViewAnimationCurveEaseIn,
    UIViewAnimationCurveEaseOut,
    UIViewAnimationCurveLinear
};

enum UIViewAnimationOptions : unsigned {
    UIViewAnimationOptionLayoutSubviews = 1,
    UIViewAnimationOptionAllowUserInteraction = 2,
    UIViewAnimationOptionBeginFromCurrentState = 4,
    UIViewAnimationOptionRepeat = 8,
    UIViewAnimationOptionAutoreverse = 16,
    UIViewAnimationOptionOverrideInheritedDuration = 32,
    UIViewAnimationOptionOverrideInheritedCurve = 64,
    UIViewAnimationOptionShowHideTransitionViews = 256,
    // The curve is a number within the options, not a set of flags. Linear, 3 << 16, contains the
    // bits of both EaseIn and EaseOut, so shift and mask before comparing; EaseInOut is 0 and
    // can't be found by testing a bit.
    UIViewAnimationOptionCurveEaseInOut = 0,  // a curve shifted by 16 bits
    UIViewAnimationOptionCurveEaseIn = 1 << 16,
    UIViewAnimationOptionCurveEaseOut = 2 << 16,
    UIViewAnimationOptionCurveLinear = 3 << 16,
    // One value as well, though it sets two bits, 20 and 22.
    UIViewAnimationOptionTransitionCrossDissolve = 5 << 20
};

// Controls and gestures

enum UIControlEvents : unsigned {
    UIControlEventTouchDown = 1,
    UIControlEventTouchDownRepeat = 2,
    UIControlEventTouchDragInside = 4,
    UIControlEventTouchDragOutside = 8,
    UIControlEventTouchDragEnter = 16,
    UIControlEventTouchDragExit = 32,
    UIControlEventTouchUpInside = 64,
    UIControlEventTouchUpOutside = 128,
    UIControlEventTouchCancel = 256,
    UIControlEventValueChanged = 4096,
    UIControlEventEditingDidBegin = 1 << 16,
    UIControlEventEditingChanged = 1 << 17,
    UIControlEventEditingDidEnd = 1 << 18,
    UIControlEventEditingDidEndOnExit = 1 << 19,
    // Bits 0 to 11: they cover the touch events from 1 to 256 and stop short of ValueChanged,
    // which is bit 12.
    UIControlEventAllTouchEvents = 0xfff,
    UIControlEventAllEvents = 0xffffffff
};

enum UIControlState : unsigned {
    // The absence of the other states, so it can't be tested with &.
    UIControlStateNormal = 0,
    UIControlStateHighlighted = 1,
    UIControlStateDisabled = 2,
    UIControlStateSelected = 4
};

enum UIGestureRecognizerState {
    UIGestureRecognizerStatePossible,
    UIGestureRecognizerStateBegan,
    UIGestureRecognizerStateChanged,
    UIGestureRecognizerStateEnded,
    // A second name for 3, so a switch can't list both. Counting goes on from there: Cancelled is
    // 4, Failed 5.
    UIGestureRecognizerStateRecognized = UIGestureRecognizerStateEnded,
    UIGestureRecognizerStateCancelled,
    UIGestureRecognizerStateFailed
};

// The screen

enum UIInterfaceOrientation {  // where the home button is, seen from the user: below, above, right, left
    UIInterfaceOrientationPortrait = 1,
    UIInterfaceOrientationPortraitUpsideDown = 2,
    UIInterfaceOrientationLandscapeRight = 3,
    UIInterfaceOrientationLandscapeLeft = 4
};

// Each orientation has the bit of its own number, so a mask allows it if mask & (1 << orientation)
// isn't 0. Landscape is 8 + 16 = 24; bit 0 stays free.
enum UIInterfaceOrientationMask : unsigned {
    UIInterfaceOrientationMaskPortrait = 1 << 1,
    UIInterfaceOrientationMaskLandscape = 1 << 3 | 1 << 4,
    UIInterfaceOrientationMaskAllButUpsideDown = 1 << 1 | 1 << 3 | 1 << 4,
    UIInterfaceOrientationMaskAll = 1 << 1 | 1 << 2 | 1 << 3 | 1 << 4
};

enum UIStatusBarStyle { UIStatusBarStyleDefault = 0, UIStatusBarStyleLightContent = 1 };

enum UIStatusBarAnimation { UIStatusBarAnimationNone = 0, UIStatusBarAnimationFade = 1, UIStatusBarAnimationSlide = 2 };
enum UIUserInterfaceSizeClass {
    UIUserInterfaceSizeClassUnspecified = 0,
    UIUserInterfaceSizeClassCompact = 1,
    UIUserInterfaceSizeClassRegular = 2
};

// Controllers

enum UIModalPresentationStyle {
    // Counted from 0 by position up to Popover, 7: a style put in between would shift the ones
    // after it.
    UIModalPresentationFullScreen,
    UIModalPresentationPageSheet,
    UIModalPresentationFormSheet,
    UIModalPresentationCurrentContext,
    UIModalPresentationCustom,
    UIModalPresentationOverFullScreen,
    UIModalPresentationOverCurrentContext,
    UIModalPresentationPopover
};

enum UIPopoverArrowDirection : unsigned {
    UIPopoverArrowDirectionUp = 1,  // the popover lies below what it points at
    UIPopoverArrowDirectionDown = 2,
    UIPopoverArrowDirectionLeft = 4,
    UIPopoverArrowDirectionRight = 8,
    UIPopoverArrowDirectionAny = 15
};

enum UINavigationControllerOperation {
    UINavigationControllerOperationNone = 0,
    UINavigationControllerOperationPush = 1,
    UINavigationControllerOperationPop = 2
};

}  // namespace dulm
