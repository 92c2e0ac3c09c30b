/*
 * Measures how long 10000 data items take to be stored and to be brought to a watch.
 * insertPlainRows is the yardstick: it writes the same rows with bare SQLite statements. The two
 * setItems benchmarks go through the data service, with one call for each item or one for all, and
 * bringItemsOver runs the synchronization and also reports memory. Except in insertPlainRows, each
 * round gets a new world, built and torn down while the clock is stopped.
 */
#include <benchmark/benchmark.h>
#include <sys/resource.h>

#include <fstream>

#include "foundation/config/file_paths.h"
#include "messages/link/sync_start.proto.h"
#include "simulator/watch/watch.h"
#include "watch_link/testing/phone_world.h"

namespace dulm {
namespace {

constexpr int count = 10000;

BXRDataItemInternal::Ref numbered(PhoneWorld& world, int number) {
    // The path makes each item distinct. The payload is 200 times the low byte of the number, so
    // items 1 and 257 have the same one.
    return world.item("calendar_sync/instances/" + std::to_string(number), Data(std::string(200, char(number))));
}

/// The rows that the data service would write, put into a table of the same form one by one, and nothing else.
void insertPlainRows(benchmark::State& state) {
    PhoneWorld world;
    // Fills a store through the service first; its finished rows are then read back, so that
    // archiving isn't part of the measured time.
    for (int i = 0; i < count; ++i) (void)world.data().setDataItem(numbered(world, i), *world.home);
    const std::string from = BXRFilePaths::filePaths().libraryPathWithName("tessalinedataitems.db");
    auto source = *BVKSQLiteDatabase::databaseWithPath(from);
    std::vector<Array> rows;
    const auto all = *BVKSQLiteStatement::statementWithSQL("SELECT * FROM data_items", source);
    while (all->stepRow() == SQLiteRow) rows.push_back(*all->resultRowArray());

    int run = 0;
    for (auto _ : state) {
        // Each round writes to a file named after its number, so it starts with an empty table
        // instead of replacing rows.
        auto database = *BVKSQLiteDatabase::databaseWithPath(BXRFilePaths::filePaths().libraryPathWithName(std::to_string(run++)));
        // The same journal and flushing as the real store uses, as otherwise the times couldn't be
        // compared.
        database->executeSQL("PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;");
        database->executeSQL(
            "CREATE TABLE data_items (key TEXT, deleted INT_32, unix_time INT_32, data_item BLOB, user_id TEXT, path TEXT, "
            "seq_id INT_64, has_assets INT_32, package_name TEXT, PRIMARY KEY (key))");
        const auto insert =
            *BVKSQLiteStatement::statementWithSQL("INSERT OR REPLACE INTO data_items VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)", database);
        for (auto& row : rows) {
            // Columns count from 0 in a row and from 1 in a statement. A null, as in user_id,
            // matches none of the types and is left unbound, which SQLite takes as NULL.
            for (int column = 0; column < 9; ++column) {
                const Value& value = row[size_t(column)];
                if (auto* text = value.getIf<std::string>()) insert->bindStringAtPosition(column + 1, *text);
                if (auto* bytes = value.getIf<Data>()) insert->bindBlobAtPosition(column + 1, *bytes);
                if (auto* number = value.getIf<Number>()) insert->bindLongLongAtPosition(column + 1, number->int64());
            }
            insert->stepRow();
            insert->reset();
        }
    }
}
BENCHMARK(insertPlainRows)->Unit(benchmark::kMillisecond);

void setItemsOneByOne(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        auto world = std::make_unique<PhoneWorld>();
        state.ResumeTiming();
        // Making the items is part of the time here and in setItemsTogether, so the two differ
        // only in how they call the service.
        for (int i = 0; i < count; ++i) (void)world->data().setDataItem(numbered(*world, i), *world->home);
        state.PauseTiming();
        world.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(setItemsOneByOne)->Unit(benchmark::kMillisecond);

void setItemsTogether(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        auto world = std::make_unique<PhoneWorld>();
        state.ResumeTiming();
        std::vector<BXRDataItemInternal::Ref> items;
        for (int i = 0; i < count; ++i) items.push_back(numbered(*world, i));
        (void)world->data().setDataItems(items, *world->home);
        state.PauseTiming();
        world.reset();
        state.ResumeTiming();
    }
}
BENCHMARK(setItemsTogether)->Unit(benchmark::kMillisecond);

double megabytesInUse() {
    std::ifstream file("/proc/self/statm");
    double total = 0, resident = 0;
    // The file counts in pages, first the total and then those in memory. With pages of 4096
    // bytes, 25000 resident ones are 102.4 megabytes.
    file >> total >> resident;
    return resident * 4096 / 1e6;
}

/// To an empty watch, through both ends of the link in memory. The watch only counts, so that the memory is the phone's.
void bringItemsOver(benchmark::State& state) {
    for (auto _ : state) {
        state.PauseTiming();
        auto world = std::make_unique<PhoneWorld>();
        for (int i = 0; i < count; ++i) (void)world->data().setDataItem(numbered(*world, i), *world->home);
        world->air->latency = 1ms;
        std::shared_ptr<watch::Watch> watch;
        int arrived = 0;
        auto watchProcess = Process::launch(world->engine, "watch", [&] {
            BluetoothRadio::setCurrent(world->air->radio("watch-radio"));
            watch = make<watch::Watch>("watch");
            watch->onIntroduced = [&](auto&) {
                auto message = make<BFZMessage>();
                // -1 lies below the sequence numbers of the items, so the watch asks for
                // everything.
                message->syncStart()->setReceivedSeqId(-1);
                watch->send(message);
            };
            // Adds 1 for a message with a data item and 0 for others; the loop below waits until
            // this reaches count.
            watch->onMessage = [&](auto& message) { arrived += message->hasSetDataItem(); };
            watch->start();
        });
        const double before = megabytesInUse();
        double most = before;
        state.ResumeTiming();
        while (arrived < count) {
            world->run(100ms);
            // Memory is looked at after each step of 100 ms, so the maximum is that of these
            // samples.
            most = std::max(most, megabytesInUse());
        }
        state.PauseTiming();
        state.counters["megabytes more at most"] = most - before;
        // The order matters: the watch is let go on its own process's queue, then the process, and
        // last the world whose engine and radio they use.
        watchProcess->main->sync([&] { watch = nullptr; });
        watchProcess = nullptr;
        world.reset();
        state.ResumeTiming();
    }
}
// Counts the processor time of the whole process, as work on other threads would be missing from
// that of the main thread.
BENCHMARK(bringItemsOver)->Unit(benchmark::kMillisecond)->MeasureProcessCPUTime();

}  // namespace
}  // namespace dulm
