/*
 * Walks up and down the tree of views, moves a view within it and writes it out as text for
 * debugging. The two traversals of views and layers carry the rest: switching views on and off,
 * finding the layers of text inputs and printing all use them. Printing takes two passes, first
 * collecting the layers whose content must not appear, then writing lines and looking each layer
 * up in that set. The debugging name travels with the view as an attachment and is picked up by
 * the second pass.
 */
#include "ui/framework/additions/view_tree.h"

#include "platform/base/format.h"
#include "platform/ui/text/text_view.h"
#include "platform/ui/text_field.h"
#include "platform/ui/window.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

// Its address is the key of the attachment; the value is not read.
static constexpr char debuggingNameKey = 0;

std::shared_ptr<UIView> rootView(UIView& view) {
    // Without a window this is null, and the climb ends at the view that has no superview.
    const UIView* window = view.window().get();
    UIView* root = &view;
    while (root->superviewOrNull() && root->superviewOrNull() != window) root = root->superviewOrNull();
    return strong(root);
}

std::shared_ptr<UIScrollView> enclosingScrollView(const UIView& view) {
    for (UIView* around = view.superviewOrNull(); around; around = around->superviewOrNull())
        if (auto* scrollView = dynamic_cast<UIScrollView*>(around)) return backTo(scrollView);
    return nullptr;
}

std::shared_ptr<UIView> jeu_findFirstResponder(const UIView& view) { return fue_findFirstResponder(view); }

void moveToSuperview(UIView& view, UIView& superview) {
    // Adding it again would bring it in front of its siblings, so a view that is already there is
    // left alone.
    if (view.superviewOrNull() == &superview) return;
    // The former superview may hold the last reference, so this one keeps the view alive while it
    // changes hands.
    const auto alive = strong(&view);
    // All windows hang under the screen's layer, so one conversion also leads from one window into another.
    view.setCenter(superview.convertPointFromView(view.center(), view.superviewOrNull()));
    // The centre had to be converted before this, while the old superview was still known. Size
    // and transform go along unchanged.
    superview.addSubview(alive);
}

void setSubviewsEnabled(UIView& view, bool enabled) {
    // The walk also enters controls and labels, so their inner views are changed too. Enabling
    // sets alpha to 1, whatever it was before. Alpha multiplies down the tree: a plain view inside
    // another one shows at 0.5 * 0.5 = 0.25.
    traverseViewHierarchyWithBlock(view, [&](UIView& one, size_t) {
        if (auto* control = dynamic_cast<UIControl*>(&one))
            control->setEnabled(enabled);
        else if (auto* label = dynamic_cast<UILabel*>(&one))
            label->setEnabled(enabled);
        else
            one.setAlpha(enabled ? 1 : 0.5);
    });
}

// Despite the name the walk goes deep first. For A with the children B and C, and D in B, the
// first block gets A, B, D, C and the second D, B, C, A.
void jeu_enumerateSubviewsWithBreadthFirstBlock(UIView& view, const JEUViewVisitor& block, const JEUViewVisitor& depthFirstBlock) {
    bool stop = false;
    if (block) block(view, stop);
    // The flag belongs to this call, so a stop skips the view's subviews and its second block,
    // while its siblings are still visited.
    if (stop) return;
    // A copy of the list, so that the blocks may add or remove subviews while it is walked.
    for (auto& subview : std::vector(view.subviews())) jeu_enumerateSubviewsWithBreadthFirstBlock(*subview, block, depthFirstBlock);
    if (depthFirstBlock) depthFirstBlock(view, stop);
}

// For debugging

void traverseViewHierarchyWithDepth(UIView& view, size_t depth, const std::function<void(UIView&, size_t)>& block) {
    block(view, depth);
    // The list is copied after the block has run: subviews that the block adds to this view are
    // visited, and later changes don't disturb the loop.
    for (auto& subview : std::vector(view.subviews())) traverseViewHierarchyWithDepth(*subview, depth + 1, block);
}

void traverseLayerHierarchyWithDepth(CALayer& layer, size_t depth, bool isMask, const std::function<void(CALayer&, size_t, bool)>& block) {
    block(layer, depth, isMask);
    // Sublayers inherit the mark, so everything below a mask counts as mask.
    for (auto& sublayer : std::vector(layer.sublayers())) traverseLayerHierarchyWithDepth(*sublayer, depth + 1, isMask, block);
    if (const auto mask = layer.mask()) traverseLayerHierarchyWithDepth(*mask, depth + 1, true, block);
}

std::optional<std::string> debuggingName(const UIView& view) {
    // The cast is unchecked, so nothing but a string may be attached under this key.
    const auto name = std::static_pointer_cast<std::string>(view.attachment(&debuggingNameKey));
    return name ? std::optional(*name) : std::nullopt;
}

void setDebuggingName(UIView& view, const std::optional<std::string>& name) {
    view.attach(&debuggingNameKey, name ? std::make_shared<std::string>(*name) : nullptr);
}

static std::string redactedDescription(const CALayer& layer) { return format("<%@: %p>", layer.isa(), &layer); }

static std::string redactedDescription(const UIView& view) {
    const CGRect frame = view.frame();
    return format("<%@: %p; frame=%@; hidden=%@; alpha=%.1f; userInteractionEnabled = %@; layer = %@>", view.isa(), &view,
                  format("NSRect: {{%g, %g}, {%g, %g}}", frame.x, frame.y, frame.width, frame.height), view.isHidden() ? "YES" : "NO",
                  view.alpha(), view.isUserInteractionEnabled() ? "YES" : "NO", redactedDescription(*view.layer()));
}

// The set holds bare pointers for lookup and is good only as long as the tree stands unchanged.
static std::set<const CALayer*> layersOfTextInputs(UIView& outermost) {
    std::set<const CALayer*> layers;
    traverseViewHierarchyWithBlock(outermost, [&](UIView& view, size_t) {
        if (!dynamic_cast<UITextField*>(&view) && !dynamic_cast<UITextView*>(&view)) return;
        // Everything below the input is included, masks too, so the views inside it are recognised
        // by their layers.
        traverseLayerHierarchyWithDepth(*view.layer(), 0, false, [&](CALayer& layer, size_t, bool) { layers.insert(&layer); });
    });
    return layers;
}

std::string recursiveDescriptionWithRedactions(UIView& view) {
    const auto secret = layersOfTextInputs(*rootView(view));  // the view may itself lie in one
    std::string text;
    const auto addLine = [&](size_t depth, const std::string& mark, const std::string& description) {
        // One space for each level, then the mark: at depth 1 the name "header" gives "  [header]
        // " before the description.
        text += format("%@%@ %@\n", std::string(depth, ' '), mark, description);
    };
    traverseViewHierarchyWithBlock(view, [&](UIView& one, size_t depth) {
        const auto name = debuggingName(one);
        addLine(depth, name ? format(" [%@]", *name) : "",
                secret.contains(one.layer().get()) ? redactedDescription(one) : one.description());
        // A view's layer has the layers of its subviews below it, so this walk can reach a text
        // input from any view around it. Hence each layer is checked again here.
        traverseLayerHierarchyWithDepth(*one.layer(), depth + 1, false, [&](CALayer& layer, size_t layerDepth, bool isMask) {
            addLine(layerDepth, isMask ? "[mask]" : "", secret.contains(&layer) ? redactedDescription(layer) : layer.description());
        });
    });
    return text;
}

}  // namespace dulm
