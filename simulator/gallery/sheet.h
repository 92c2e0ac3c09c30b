#pragma once
#include "platform/ui/scroll_view.h"
#include "platform/ui/view_controller.h"

namespace dulm::gallery {

/// A page that puts views beside each other, row after row, under headings, and scrolls when they don't fit.
class Sheet : public UIViewController {
public:
    static constexpr double margin = 16, gap = 16;

    void heading(const std::string& text);
    void addText(const std::string& text, const UIFont& font, double opacity);
    void addButton(const std::string& title, std::function<void()> action);
    void add(const std::shared_ptr<UIView>& view);  // in the size it likes, unless it has one
    void addFiller();                               // lines enough to scroll
    void endRow(double space = gap);

    void loadView() override;
    void viewDidLayoutSubviews() override;

private:
    struct Row {
        std::vector<std::shared_ptr<UIView>> views;
        double spaceBelow = gap;
    };
    const std::shared_ptr<UIScrollView> paper_ = make<UIScrollView>();
    std::vector<Row> rows_{1};
};

}  // namespace dulm::gallery
