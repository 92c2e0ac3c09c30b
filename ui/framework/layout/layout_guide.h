#pragma once
#include "platform/ui/constraints/layout_constraint.h"

namespace dulm {

/// An invisible strip along one edge of its superview, for other views to keep clear of. All guides of one identifier, wherever they are,
/// can be given their length at once. Main thread.
class JEULayoutGuide : public UIView {
public:
    enum Edge : uint64_t { Top, Bottom, Left, Right, Leading, Trailing };
    JEULayoutGuide(std::string identifier, Edge edge, double length);
    static void setLength(double length, const std::string& forLayoutGuidesWithIdentifier);

    const std::string identifier;
    const Edge edge;
    double length() const { return lengthConstraint_->constant(); }
    void setLength(double length) { lengthConstraint_->setConstant(std::max(length, 0.0)); }
    void setHidden(bool hidden) override;  // it stays hidden

protected:
    void didMake() override;

private:
    const std::shared_ptr<NSLayoutConstraint> lengthConstraint_;
};

std::shared_ptr<JEULayoutGuide> existingLayoutGuideWithIdentifier(const UIView& view, const std::string& identifier);
/// One that is there already keeps its edge and its length.
std::shared_ptr<JEULayoutGuide> layoutGuideWithIdentifier(UIView& view, const std::string& identifier, JEULayoutGuide::Edge edge,
                                                          double length);

}  // namespace dulm
