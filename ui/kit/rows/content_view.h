#pragma once
#include "platform/ui/view.h"

namespace dulm {

// A row of a list is a pair: a content object, which holds what the row says and names a class of views, and a view of that class, which
// a cell of a table or of a collection makes, fills and uses again. Main thread.

/// A view that shows content objects. Its constructor takes a frame.
///
/// How high a row is must be known before it has a view. So one view of each class, which never shows, answers for all of them:
/// `heightForObject`, and the hooks that it calls, look at their arguments alone.
class FUEContentView {
public:
    virtual ~FUEContentView() = default;
    virtual void updateViewWithObject(const std::shared_ptr<NSObject>& object) = 0;
    virtual void prepareForReuse() = 0;
    virtual bool isSelected() const = 0;
    virtual void setSelected(bool selected) = 0;
    virtual bool isHighlighted() const = 0;
    virtual void setHighlighted(bool highlighted) = 0;
    /// None: the list decides.
    virtual std::optional<double> heightForObject(const NSObject& /*object*/, double /*width*/) const { return std::nullopt; }
};

/// A class of content views as a value: `ContentViewClass::of<FUETextContentView>()`.
struct ContentViewClass {
    template <std::derived_from<FUEContentView> View>
    static ContentViewClass of() {
        return {typeid(View), [](const CGRect& frame) -> std::shared_ptr<UIView> { return make<View>(frame); }};
    }
    const FUEContentView& spokesman() const;  // the view that answers for the class

    Class type;
    std::shared_ptr<UIView> (*makeView)(const CGRect& frame);
};

enum FUEContentViewElementKind : uint64_t {
    FUEContentViewElementKindSectionFooter = 1,
    FUEContentViewElementKindSectionHeader = 2,
    FUEContentViewElementKindItem = 3
};

class FUEContentViewObject {
public:
    virtual ~FUEContentViewObject() = default;
    virtual ContentViewClass contentViewClass() const = 0;
    FUEContentViewElementKind elementKind = FUEContentViewElementKindItem;  // which place in a section it is meant for
};

/// What the class of views that the object names says; none also for an object that names none.
std::optional<double> heightOfContentViewObject(const NSObject& object, double width);

/// The content view of a cell. It stays as long as the objects name exactly its class.
class HostedContentView {
public:
    /// The view fills the container. An object that names no class leaves it empty.
    void show(const std::shared_ptr<NSObject>& object, UIView& container);
    const std::shared_ptr<UIView>& view() const { return view_; }  // null until there is an object, like the next
    FUEContentView* content() const { return dynamic_cast<FUEContentView*>(view_.get()); }

private:
    std::shared_ptr<UIView> view_;
};

/// Switches one of the traits that it was given; those that it only passes on from its object don't become its own.
inline void setAccessibilityTrait(UIAccessibility& element, uint64_t trait, bool on) {
    const uint64_t own = element.UIAccessibility::accessibilityTraits();
    element.setAccessibilityTraits(on ? own | trait : own & ~trait);
}

/// Keeps the object and the two flags, and shows nothing.
class FUEBaseContentView : public UIView, public FUEContentView {
public:
    explicit FUEBaseContentView(const CGRect& frame = {}) : UIView(frame) {}

    const std::shared_ptr<NSObject>& object() const { return object_; }  // null before the first, and after `prepareForReuse`
    template <class Object>
    std::shared_ptr<Object> objectAs() const {
        return std::dynamic_pointer_cast<Object>(object_);
    }

    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override { object_ = object; }
    void prepareForReuse() override;
    bool isSelected() const override { return selected_; }
    void setSelected(bool selected) override { selected_ = selected; }
    bool isHighlighted() const override { return highlighted_; }
    void setHighlighted(bool highlighted) override { highlighted_ = highlighted; }

private:
    std::shared_ptr<NSObject> object_;
    bool selected_ = false, highlighted_ = false;
};

class FUEBaseContentViewObject : public NSObject, public FUEContentViewObject {
public:
    ContentViewClass contentViewClass() const override { return ContentViewClass::of<FUEBaseContentView>(); }
};

}  // namespace dulm
