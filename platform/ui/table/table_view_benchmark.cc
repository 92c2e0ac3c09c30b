#include <benchmark/benchmark.h>

#include "platform/dispatch/testing/world.h"
#include "platform/ui/marks.h"
#include "platform/ui/table/table_view.h"
#include "platform/ui/window.h"

namespace dulm {
namespace {

struct TenThousandRows : UITableViewDataSource {
    size_t tableViewNumberOfRowsInSection(UITableView&, size_t) override { return 10'000; }
    std::shared_ptr<UITableViewCell> tableViewCellForRow(UITableView& table, const NSIndexPath& path) override {
        auto cell = table.dequeueReusableCellWithIdentifier("row");
        cellsMade += !cell;
        if (!cell) cell = make<UITableViewCell>(UITableViewCellStyleSubtitle, "row");
        cell->imageView()->setImage(imageOfMark(UIMark::Info));
        cell->textLabel()->setText("Notification number " + std::to_string(path.row()));
        cell->detailTextLabel()->setText("Shown on the watch " + std::to_string(path.row() * 7) + " seconds ago");
        cell->setAccessoryType(UITableViewCellAccessoryDisclosureIndicator);
        return cell;
    }
    int cellsMade = 0;
};

/// One frame, laid out and drawn, at so many points a frame.
void ScrollATable(benchmark::State& state) {
    SimulatedWorld world;
    const auto window = make<UIWindow>();
    const auto rows = std::make_shared<TenThousandRows>();
    const auto table = make<UITableView>(window->bounds());
    table->setDataSource(rows);
    window->addSubview(table);
    window->makeKeyAndVisible();
    UIScreen::mainScreen().draw();
    for (auto _ : state) {
        table->setContentOffset({0, std::fmod(table->contentOffset().y + double(state.range(0)) + 0.3, 400'000)});
        UIScreen::mainScreen().draw();
    }
    state.counters["cells"] = rows->cellsMade;
}
BENCHMARK(ScrollATable)->Arg(10)->Arg(60)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace dulm
