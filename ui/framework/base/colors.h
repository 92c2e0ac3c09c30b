/*
 * Gives names to the application's colours and packs a colour into 32 bits. The named functions
 * build their colour on each call from hex digits or a grey level, some with an alpha, so there is
 * no shared state and no order of calls. jeu_hexColor takes the parsed result without a check and
 * is therefore for fixed digits, not for input from outside. jeu_argbColor goes the other way and
 * loses precision, since it cuts each component down to a byte.
 */
#pragma once
#include "foundation/drawing/web_colors.h"
#include "platform/graphics/color.h"

namespace dulm {

// The application's colours, by what they are for. Any thread.

/// For colours that stand in the program's text: "f80" or "ff8800".
inline UIColor jeu_hexColor(std::string_view digits, double alpha = 1) { return bxr_colorFromHexString(digits, alpha).value(); }
// Black that lets the ground show through: the darkness comes from alpha alone, so the result
// depends on what lies below.
inline UIColor jeu_blackColorWithAlpha(double alpha) { return UIColor::colorWithWhite(0, alpha); }

// The footer orb and the modal header have the same digits under names of their own; a change here
// doesn't reach them.
inline UIColor jeu_standardBlue() { return jeu_hexColor("4285f4"); }
inline UIColor jeu_windowBackgroundColor() { return jeu_hexColor("22252b"); }
// Three digits are doubled one by one, so this is eeeeee, the same value as the filter button's
// border.
inline UIColor jeu_paneBackgroundColor() { return jeu_hexColor("eee"); }
// The same grey as the opaque pane. The two spell out their digits separately and have to be
// changed together to stay alike.
inline UIColor jeu_paneBackgroundTranslucentColor() { return jeu_hexColor("eee", 0.9); }
inline UIColor jeu_paneBackgroundDarkColor() { return jeu_hexColor("000"); }
inline UIColor jeu_paneBackgroundDarkTranslucentColor() { return jeu_hexColor("000", 0.9); }
inline UIColor jeu_homeHeaderTextColor() { return jeu_hexColor("000"); }
inline UIColor jeu_linkColor() { return jeu_hexColor("1155cc"); }
inline UIColor jeu_homeHeaderTextSelectedColor() { return jeu_hexColor("222"); }
inline UIColor jeu_searchHeaderButtonColor() { return jeu_hexColor("878787"); }
inline UIColor jeu_searchHeaderCorpusRedColor() { return jeu_hexColor("db4437"); }
// As bytes the alpha is 0.54 * 255 = 137.7, cut to 137 or 0x89. The filter text has the same
// value.
inline UIColor jeu_searchHeaderCorpusGreyColor() { return jeu_blackColorWithAlpha(0.54); }
inline UIColor jeu_searchHeaderDefaultCorpusBackgroundColor() { return UIColor::colorWithWhite(0.97); }
// Slightly darker than the default corpus: 0.96 * 255 = 244.8 is cut to 244, while 0.97 gives 247.
inline UIColor jeu_searchHeaderImagesCorpusBackgroundColor() { return UIColor::colorWithWhite(0.96); }
inline UIColor jeu_searchHeaderEditingCorpusBackgroundColor() { return UIColor::colorWithWhite(1, 0.87); }
inline UIColor jeu_searchHeaderMapCorpusBackgroundColor() { return UIColor::colorWithWhite(1, 0.87); }
inline UIColor jeu_searchHeaderButtonPressedColor() { return jeu_hexColor("626262"); }
inline UIColor jeu_searchHeaderButtonDisabledColor() { return jeu_hexColor("d7d7d7"); }
inline UIColor jeu_actionSheetIconColor() { return jeu_hexColor("000"); }
inline UIColor jeu_accountPromptHighlightedColor() { return jeu_hexColor("f0f7ff"); }
inline UIColor jeu_separatorColor() { return jeu_hexColor("f9f9f9"); }
// The alpha of 0.75 lets a quarter of the ground through, so the line looks different on light and
// dark panes.
inline UIColor jeu_dividerColor() { return jeu_hexColor("4fc3f6", 0.75); }
inline UIColor jeu_cardBorderColor() { return jeu_hexColor("e0e0e0"); }
inline UIColor jeu_settingsLabelColor() { return jeu_blackColorWithAlpha(0.6); }
inline UIColor jeu_filterTitleColor() { return jeu_hexColor("212121"); }
inline UIColor jeu_filterTextColor() { return jeu_blackColorWithAlpha(0.54); }
inline UIColor jeu_filterSubtitleColor() { return jeu_hexColor("c9c9c9"); }
inline UIColor jeu_filterButtonBorderColor() { return jeu_hexColor("eeeeee"); }
inline UIColor jeu_filterHeaderColor() { return jeu_hexColor("3185ff"); }
inline UIColor jeu_localRatingLabelColor() { return jeu_hexColor("f27d1a"); }
inline UIColor jeu_contentBackgroundColor() { return jeu_hexColor("F6F6F6"); }
inline UIColor jeu_localSeparatorBackgroundColor() { return jeu_hexColor("cccccc"); }
inline UIColor jeu_globalFooterOrbColor() { return jeu_hexColor("4285f4"); }
inline UIColor jeu_headerSpillColor() { return jeu_blackColorWithAlpha(0.06); }
inline UIColor jeu_localRatingRemainingStarColor() { return jeu_hexColor("bebebe"); }
inline UIColor jeu_localUniversalFooterTextColor() { return jeu_hexColor("707070"); }
inline UIColor jeu_localActionBarTextColor() { return jeu_hexColor("518FF5"); }
inline UIColor jeu_veyDefaultBackgroundColor() { return jeu_hexColor("7CB342"); }
inline UIColor jeu_modalHeaderColor() { return jeu_hexColor("4285f4"); }
inline UIColor jeu_suggestHighlightedColor() { return jeu_blackColorWithAlpha(0.06); }
// A faint veil to lay over a row: 0.06 * 255 = 15.3, so alpha is 15 of 255.
inline UIColor jeu_suggestLightTextColor() { return jeu_hexColor("000", 0.54); }
inline UIColor jeu_suggestDarkTextColor() { return jeu_hexColor("000", 0.87); }
inline UIColor jeu_suggestIconColor() { return jeu_hexColor("000", 0.3); }
inline UIColor jeu_suggestHighlightedIconColor() { return jeu_hexColor("000"); }
inline UIColor jeu_toastBackgroundColor() { return jeu_hexColor("323232"); }
// Fully transparent, and packed it is 0, the same number that jeu_argbColor gives for a pattern.
// The number alone can't tell the two apart.
inline UIColor jeu_tessalineDefaultColor() { return UIColor::colorWithRed(0, 0, 0, 0); }

/// 0xAARRGGBB, each byte cut towards zero; 0 for a pattern.
inline uint32_t jeu_argbColor(const UIColor& color) {
    const auto rgb = color.getRed();
    // A pattern has no components to read.
    if (!rgb) return 0;
    // Components have to lie between 0 and 1: anything larger would spill into the neighbouring
    // byte, and a negative one has no defined value as unsigned. The unsigned type also keeps the
    // shift by 24 in range.
    const auto byte = [](double component) { return uint32_t(component * 255); };
    // The standard blue with alpha 1 gives 0xff, 0x42, 0x85, 0xf4 and so 0xff4285f4.
    return byte(rgb->alpha) << 24 | byte(rgb->red) << 16 | byte(rgb->green) << 8 | byte(rgb->blue);
}

}  // namespace dulm
