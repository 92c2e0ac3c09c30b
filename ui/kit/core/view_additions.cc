/*
 * Helpers that adjust existing views: mirroring for right-to-left reading, readable text colours,
 * a fallback font, filling a parent and finding the first responder. They keep no state and change
 * the views they are given. Mirroring a layout moves each subview and then hands it to
 * FUEFlipTextAlignmentForRTL, which, like the colour helper, goes through ifItShowsText and so
 * passes over views without text.
 */
#include "ui/kit/core/view_additions.h"

#include "platform/ui/text_field.h"
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

// Mirrors the direct subviews only, starting from their present frames. A second call would move
// the frames back but leave the text aligned to the right, so call it once after each
// left-to-right layout.
void fue_relayoutSubviewsForRTL(UIView& view) {
    if (!FUEIsRTLLayout()) return;
    for (auto& subview : view.subviews()) {
        subview->setFrame(FUERectFlippedForRTL(view.bounds(), subview->frame()));
        FUEFlipTextAlignmentForRTL(*subview);
    }
}

void fue_flipViewForRTL(UIView& view) {
    // Replaces whatever transform the layer had, so a second call leaves the view mirrored instead
    // of turning it back.
    if (FUEIsRTLLayout()) view.layer()->setTransform(CGAffineTransform::scaling(-1, 1));
}

/// Does it to a label or a text field.
template <class F>
static void ifItShowsText(UIView& view, F change) {
    if (auto* label = dynamic_cast<UILabel*>(&view)) change(*label);
    if (auto* field = dynamic_cast<UITextField*>(&view)) change(*field);
}

void FUEFlipTextAlignmentForRTL(UIView& view) {
    // Does not ask whether the layout is right-to-left; the caller has to. Centred text and text
    // already on the right stay as they are.
    ifItShowsText(view, [](auto& text) {
        if (text.textAlignment() == NSTextAlignmentLeft) text.setTextAlignment(NSTextAlignmentRight);
    });
}

void bwl_setAccessibleTextColorForBackgroundColor(UIView& view, const UIColor& color) {
    ifItShowsText(view, [&](auto& text) {
        // The present opacity goes into the choice, and the font too, since large text is judged
        // differently. Without a result the old colour stays.
        const auto readable = BWLColorGroup::textColorOnColor(color, text.textColor().alpha(), text.font());
        if (readable) text.setTextColor(*readable);
    });
}

bool fue_fallbackToSystemFontIfNeeded(UILabel& label) {
    if (!label.hasAttributedText()) {
        if (label.font().hasGlyphsForText(label.text())) return false;
        label.setFont(UIFont::systemFontOfSize(label.font().pointSize()));
        return true;
    }
    // Edits go into this copy while the loop walks the label's own runs. Only runs that lack
    // glyphs change, each at its own size, and runs without a font are skipped.
    NSAttributedString text = label.attributedText();
    bool changed = false;
    for (auto& run : label.attributedText().runs()) {
        const auto& font = run.attributes.font;
        if (!font || font->hasGlyphsForText(run.range.in(text.string()))) continue;
        text.changeAttributes(run.range, [&](auto& look) { look.font = UIFont::systemFontOfSize(font->pointSize()); });
        changed = true;
    }
    if (changed) label.setAttributedText(text);
    return changed;
}

void fue_fillWithSubview(UIView& view, const std::shared_ptr<UIView>& subview) {
    // Uses bounds, because a subview's frame is measured in its parent's own coordinates. With
    // only width and height flexible, the margins stay at zero when the parent is resized.
    subview->setFrame(view.bounds());
    subview->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    view.addSubview(subview);
}

std::shared_ptr<UIView> fue_findFirstResponder(const UIView& view) {
    // The cast also gives null when the first responder is something other than a view.
    auto responder = std::dynamic_pointer_cast<UIView>(UIResponder::firstResponder());
    return responder && responder->isDescendantOfView(&view) ? responder : nullptr;
}

}  // namespace dulm
