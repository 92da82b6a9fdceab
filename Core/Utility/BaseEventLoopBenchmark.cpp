/*
 * Times the same load on both loops: four threads post 200000 blocks a round while the benchmark's
 * thread keeps running steps until all have run. The loops differ only in the two callables passed
 * in.
 */
#include "Core/Utility/BaseEventLoop.h"

#include <asio/io_context.hpp>
#include <asio/post.hpp>
#include <benchmark/benchmark.h>

#include <thread>

// Four threads post small blocks while another one runs them, beside the loop of Asio: at least as fast is
// the aim.

namespace {
constexpr int posters = 4, blocks = 50000; // of each

template <class Post, class RunOnce>
void runBlocksOfFourThreads(benchmark::State& state, Post post, RunOnce runOnce) {
    for (auto _ : state) {
        // Needs no atomic: posters merely capture the reference, and both the increments and the
        // test below happen on the benchmark's thread.
        int runs = 0;
        std::vector<std::thread> threads;
        for (int poster = 0; poster < posters; ++poster)
            threads.emplace_back([&] {
                for (int i = 0; i < blocks; ++i)
                    post([&] { ++runs; });
            });
        while (runs < posters * blocks)
            runOnce();
        for (std::thread& thread : threads)
            thread.join();
    }
    state.SetItemsProcessed(posters * blocks * static_cast<int64_t>(state.iterations()));
}
} // namespace

static void postToTheEventLoop(benchmark::State& state) {
    runBlocksOfFourThreads(
        state, [](auto block) { BaseEventLoop::post(block); },
        [] { BaseEventLoop::sharedInstance()->runOnce(); });
}
BENCHMARK(postToTheEventLoop)->UseRealTime();

static void postToAsio(benchmark::State& state) {
    asio::io_context loop;
    runBlocksOfFourThreads(
        state, [&](auto block) { asio::post(loop, block); },
        [&] {
            // An io_context that runs out of work is stopped, and poll would then return at once
            // without running later blocks.
            loop.restart();
            loop.poll();
        });
}
BENCHMARK(postToAsio)->UseRealTime();
