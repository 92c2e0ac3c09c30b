#pragma once
#include "platform/base/property.h"
#include "platform/ui/constraints/layout_constraint.h"

namespace dulm {

/// A metric that may change later: the constraints made from it follow.
class VRNLayoutConstant : public NSObject {
public:
    static std::shared_ptr<VRNLayoutConstant> layoutConstantWithValue(double value) { return make<VRNLayoutConstant>(value); }
    explicit VRNLayoutConstant(double value = 0) : value(value) {}
    Property<double> value;
};

/// A constraint whose constant may follow a `VRNLayoutConstant`.
class VRNLayoutConstraint : public NSLayoutConstraint {
public:
    using NSLayoutConstraint::NSLayoutConstraint;
    const std::shared_ptr<VRNLayoutConstant>& liveConstant() const { return liveConstant_; }
    bool isNegated() const { return isNegated_; }
    void setLiveConstant(std::shared_ptr<VRNLayoutConstant> constant, bool isNegated);
    void updateConstant();

private:
    std::shared_ptr<VRNLayoutConstant> liveConstant_;
    bool isNegated_ = false;
};

struct VRNLayoutParsedConstant {
    double fixedValue = 0;
    std::shared_ptr<VRNLayoutConstant> liveMetric = {};
    bool isNegated = false;
    double value() const { return liveMetric ? liveMetric->value * (isNegated ? -1 : 1) : fixedValue; }
};

/// A view whose parts equations may name: "card.title.top = …".
class VRNLayoutViewParts {
public:
    virtual ~VRNLayoutViewParts() = default;
    virtual UIView* viewForKey(std::string_view key) = 0;  // null for any other
};

/// Makes constraints from equations. Main thread; a view's constructor may call it.
///
///     addConstraints(VRNLayoutConstraintParser::constraintsWithEquations(
///         {"title.top = super.top + margin", "title.width <= .5 * icon.width; priority = high", "icon.center = super.center"},
///         {{"title", title_}, {"icon", icon_}}, {{"margin", 8}}));
///
/// Attributes are left, right, top, bottom, leading, trailing, width, height, centerX, centerY and baseline; size, center and frame stand
/// for several. "super" is the first view's superview, as is "view.superview" of any. A constant is a number, or a metric: a number or a
/// `VRNLayoutConstant`. Equations are texts of the program, so a wrong one raises NSInternalInconsistencyException.
struct VRNLayoutConstraintParser {
    struct View {
        View(UIView* view) : view(view) {}
        template <class T>
        View(const std::shared_ptr<T>& view) : view(view.get()) {}
        UIView* view;
    };
    using Views = std::map<std::string, View>;
    using Components = std::map<std::string, std::string>;  // "first_item", "relation" and so on

    /// In the order of the equations; none of them is active yet.
    static NSLayoutConstraints constraintsWithEquations(const std::vector<std::string>& equations, const Views& views,
                                                        const Dictionary& metrics = {});
    static NSLayoutConstraints constraintsWithEquation(const std::string& equation, const Views& views, const Dictionary& metrics = {});

    // The steps
    static Components parseEquation(const std::string& equationWithModifiers);
    static Components componentsForEquationString(const std::string& equation);
    static Components parseModifier(const std::string& modifier);
    static UIView* parseKeyPath(const std::string& path, const Views& views);
    static std::vector<NSLayoutAttribute> parseAttribute(const std::string& name);
    static NSLayoutRelation parseRelation(const std::string& text);
    static VRNLayoutParsedConstant parseConstant(const std::string& text, const Dictionary& metrics);
};

}  // namespace dulm
