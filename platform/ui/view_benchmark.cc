#include <benchmark/benchmark.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/image_view.h"
#include "platform/ui/label.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "platform/ui/scroll_view.h"
#include "platform/ui/window.h"

namespace dulm {

constexpr int rows = 50, columns = 5;  // of cells with a background, a picture, a title and a line of text: 1000 views
constexpr double cellWidth = 75, cellHeight = 13;

struct Cell : UIView {
    explicit Cell(const std::shared_ptr<UIImage>& icon, int number) {
        setBackgroundColor(UIColor::colorWithWhite(0.9 + number % 2 * 0.05));
        picture->setImage(icon);
        title->setFont(UIFont::boldSystemFontOfSize(5));
        title->setText("Cell " + std::to_string(number));
        detail->setFont(UIFont::systemFontOfSize(4));
        detail->setText("connected since " + std::to_string(number % 24) + " h");
        for (auto& view : std::initializer_list<std::shared_ptr<UIView>>{picture, title, detail}) addSubview(view);
    }
    void layoutSubviews() override {
        const double width = bounds().width, side = bounds().height - 4;
        picture->setFrame({2, 2, side, side});
        title->setFrame({side + 4, 1, width - side - 6, 6});
        detail->setFrame({side + 4, 7, width - side - 6, 5});
    }
    std::shared_ptr<UIImageView> picture = make<UIImageView>();
    std::shared_ptr<UILabel> title = make<UILabel>(), detail = make<UILabel>();
};

struct Full {
    Full() {
        CGContext sheet({9, 9}, 2);
        sheet.fill(UIBezierPath::bezierPathWithOvalInRect({0, 0, 9, 9}), UIColor::colorWithRed(0.2, 0.5, 0.9));
        icon = sheet.image();
        window->setBackgroundColor(UIColor::whiteColor());
        window->makeKeyAndVisible();
        window->addSubview(scroll);
        scroll->setContentSize({375, rows * cellHeight * 3});
        fill();
        screen.draw();
    }
    void fill() {
        for (auto& cell : std::exchange(cells, {})) cell->removeFromSuperview();
        for (int i = 0; i < rows * columns; ++i) {
            cells.push_back(make<Cell>(icon, i));
            cells.back()->setFrame({i % columns * cellWidth, i / columns * cellHeight, cellWidth - 1, cellHeight - 1});
            scroll->addSubview(cells.back());
        }
    }
    SimulatedWorld world;
    UIScreen& screen = UIScreen::mainScreen();
    std::shared_ptr<UIWindow> window = make<UIWindow>();
    std::shared_ptr<UIScrollView> scroll = make<UIScrollView>(CGRect(0, 0, 375, 667));
    std::shared_ptr<UIImage> icon;
    std::vector<std::shared_ptr<Cell>> cells;
};

/// A thousand views that were never seen before, from their making to the picture.
static void BM_NewScreen(benchmark::State& state) {
    Full full;
    for (auto _ : state) {
        full.fill();
        full.screen.draw();
    }
}
BENCHMARK(BM_NewScreen)->Unit(benchmark::kMillisecond);

/// All of them get another size, and everything is laid out and drawn.
static void BM_LayOutAndDraw(benchmark::State& state) {
    Full full;
    double width = cellWidth - 1;
    for (auto _ : state) {
        width = width == cellWidth - 1 ? cellWidth - 2 : cellWidth - 1;
        for (auto& cell : full.cells) cell->setFrame({cell->frame().x, cell->frame().y, width, cellHeight - 1});
        full.screen.draw();
    }
}
BENCHMARK(BM_LayOutAndDraw)->Unit(benchmark::kMillisecond);

static void BM_Scroll(benchmark::State& state) {
    Full full;
    double y = 0;
    for (auto _ : state) {
        full.scroll->setContentOffset({0, y = y < 100 ? y + 3 : 0});
        full.screen.draw();
    }
}
BENCHMARK(BM_Scroll)->Unit(benchmark::kMillisecond);

static void BM_ChangeOneText(benchmark::State& state) {
    Full full;
    int number = 0;
    for (auto _ : state) {
        full.cells[7]->title->setText(std::to_string(++number));
        full.screen.draw();
    }
}
BENCHMARK(BM_ChangeOneText)->Unit(benchmark::kMillisecond);

static std::shared_ptr<UIViewController> screenOf(const Full& full) {
    const auto controller = make<UIViewController>();
    controller->view()->setBackgroundColor(UIColor::whiteColor());
    controller->view()->addSubview(full.scroll);
    return controller;
}

/// One frame of pushes and pops between two such screens, the dearer first frames included.
static void BM_Push(benchmark::State& state) {
    Full full;
    const auto first = screenOf(full);
    full.scroll = make<UIScrollView>(CGRect(0, 0, 375, 667));
    full.cells.clear();
    full.fill();
    const auto second = screenOf(full);
    const auto navigation = make<UINavigationController>(first);
    full.window->setRootViewController(navigation);
    for (auto _ : state) {
        if (!navigation->transitionCoordinator() && !navigation->popViewControllerAnimated(true))
            navigation->pushViewController(second, true);
        full.world.run(CADisplayLink::frame);
        full.screen.draw();
    }
}
BENCHMARK(BM_Push)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

/// One frame of the whole screen fading out and in, likewise.
static void BM_Fade(benchmark::State& state) {
    Full full;
    for (auto _ : state) {
        if (!full.scroll->layer()->isAnimating())
            UIView::animateWithDuration(0.3, [&] { full.scroll->setAlpha(1 - full.scroll->alpha()); });
        full.world.run(CADisplayLink::frame);
        full.screen.draw();
    }
}
BENCHMARK(BM_Fade)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace dulm
