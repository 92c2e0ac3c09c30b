#include "ui/kit/core/view_additions.h"

#include "ui/kit/core/color_group.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

void fue_relayoutSubviewsForRTL(UIView& view) {
    if (!FUEIsRTLLayout()) return;
    for (auto& subview : view.subviews()) {
        subview->setFrame(FUERectFlippedForRTL(view.bounds(), subview->frame()));
        FUEFlipTextAlignmentForRTL(*subview);
    }
}

void fue_flipViewForRTL(UIView& view) {
    if (FUEIsRTLLayout()) view.layer()->setTransform(CGAffineTransform::scaling(-1, 1));
}

void FUEFlipTextAlignmentForRTL(UIView& view) {
    auto* label = dynamic_cast<UILabel*>(&view);
    if (label && label->textAlignment() == NSTextAlignmentLeft) label->setTextAlignment(NSTextAlignmentRight);
}

void bwl_setAccessibleTextColorForBackgroundColor(UIView& view, const UIColor& color) {
    auto* label = dynamic_cast<UILabel*>(&view);
    if (!label) return;
    if (const auto text = BWLColorGroup::textColorOnColor(color, label->textColor().alpha(), label->font())) label->setTextColor(*text);
}

bool fue_fallbackToSystemFontIfNeeded(UILabel& label) {
    if (!label.hasAttributedText()) {
        if (label.font().hasGlyphsForText(label.text())) return false;
        label.setFont(UIFont::systemFontOfSize(label.font().pointSize()));
        return true;
    }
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

std::shared_ptr<UIView> fue_findFirstResponder(const UIView& view) {
    auto responder = std::dynamic_pointer_cast<UIView>(UIResponder::firstResponder());
    return responder && responder->isDescendantOfView(&view) ? responder : nullptr;
}

}  // namespace dulm
