// Runs a fuzzing target without a fuzzer: a few seconds of random and mutated inputs from a fixed seed, so that
// ordinary test runs catch what breaks at once. The fuzz build replaces this by the compiler's own fuzzer.
//
//     x_fuzz [FILE...]     runs the given inputs instead
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <fstream>
#include <iterator>
#include <random>
#include <string>
#include <vector>

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size);

constexpr std::chrono::seconds atMost(3);
constexpr int inputs = 100000;

int main(int count, char** arguments) {
    auto test = [](const std::string& input) { LLVMFuzzerTestOneInput(reinterpret_cast<const uint8_t*>(input.data()), input.size()); };
    for (int i = 1; i < count; ++i) {
        std::ifstream file(arguments[i], std::ios::binary);
        test({std::istreambuf_iterator<char>(file), {}});
    }
    if (count > 1) return 0;

    std::mt19937_64 random(1);
    std::vector<std::string> pool{""};
    const auto began = std::chrono::steady_clock::now();
    int done = 0;
    for (; done < inputs && std::chrono::steady_clock::now() - began < atMost; ++done) {
        std::string input = pool[random() % pool.size()];
        for (int edits = 1 + random() % 8; edits--;) {
            const size_t at = input.empty() ? 0 : random() % input.size();
            switch (random() % 5) {
                case 0: input.insert(at, 1, char(random())); break;
                case 1: input.insert(at, 1 + random() % 16, char(random() % 4)); break;
                case 2: if (!input.empty()) input[at] ^= char(1 << random() % 8); break;
                case 3: if (!input.empty()) input.erase(at, 1 + random() % 4); break;
                case 4: input += input.substr(at, random() % 64); break;
            }
        }
        if (input.size() > 4096) input.resize(random() % 4096);
        test(input);
        if (pool.size() < 512) pool.push_back(input);
        else pool[random() % pool.size()] = input;
    }
    std::printf("%d inputs\n", done);
}
