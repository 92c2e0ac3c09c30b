// Starts four threads that hand a note around, each by posting a task to the next, and tells who had it how often.
//
//     post-around [ROUNDS]           on real threads
//     post-around ROUNDS SEED        the same in a simulated world, where every run with a seed is alike
#include <cstdio>
#include <cstdlib>

#include "net/runtime/numbers.h"
#include "net/runtime/threading/thread.h"
#include "net/runtime/threading/thread_names.h"
#include "platform/dispatch/process.h"

using namespace net;

struct Stop {
    explicit Stop(const char* name) : thread(name) {}
    Thread thread;
    int visits = 0;
};

static void HandOn(std::array<Stop, 4>& stops, int left, const Closure& done) {
    Stop& here = stops[left % stops.size()];
    ++here.visits;
    if (left == 0) return done();
    stops[(left - 1) % stops.size()].thread.task_runner()->PostTask([&stops, left, done] { HandOn(stops, left - 1, done); });
}

static void Run(dulm::Engine& engine, int rounds) {
    dulm::Process process(engine, "post-around");
    MessageLoop loop;
    std::array<Stop, 4> stops{Stop("Cache"), Stop("Network"), Stop("Files"), Stop("Other files")};
    for (Stop& stop : stops) stop.thread.StartWithSettings({MessageLoop::kLoopIO, {}});

    const TimeTicks began = TimeTicks::Now();
    const Closure done = [main = loop.task_runner()] { main->PostTask([] { MessageLoop::ForCurrentThread()->QuitNow(); }); };
    stops[0].thread.task_runner()->PostTask([&] { HandOn(stops, rounds * int(stops.size()), done); });
    loop.Run();
    const Duration took = TimeTicks::Now() - began;

    for (Stop& stop : stops) {
        stop.thread.Stop();
        std::printf("%-12s had the note %d times\n", stop.thread.thread_name().c_str(), stop.visits);
    }
    std::printf("%.3f ms\n", took.InMillisecondsF());
}

int main(int count, char** arguments) {
    int32_t rounds = 1000;
    uint32_t seed = 0;
    if (count > 3 || (count > 1 && !ParseInt32(arguments[1], rounds)) || (count > 2 && !ParseUInt32(arguments[2], seed)) || rounds < 0 ||
        rounds > 10000000) {
        std::fprintf(stderr, "usage: post-around [ROUNDS [SEED]]\n");
        return 2;
    }
    if (count > 2) {
        dulm::Simulation simulation(seed);
        Run(simulation, rounds);
    } else {
        dulm::RealEngine engine;
        Run(engine, rounds);
    }
}
