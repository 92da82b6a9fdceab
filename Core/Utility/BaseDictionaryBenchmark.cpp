#include "Core/Utility/BaseDictionary.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <memory>
#include <random>
#include <shared_mutex>
#include <unordered_map>

// Look-ups in one dictionary that all threads read, as they read settings, beside the standard map behind the
// standard lock. Both hand out values that stay valid when another thread removes them. The aims: from one
// thread at least as many a second as the standard map, from 8 threads in all at least as many as from one.

namespace {
constexpr int keyCount = 1000;

std::string settingName(int i) {
    return "some_setting_" + std::to_string(i);
}

// Every setting's name as a key of its own, in an order that differs between threads.
template <class Key>
std::vector<Key> shuffledKeys(const benchmark::State& state, Key (*makeKey)(const std::string& name)) {
    std::vector<Key> keys;
    for (int i = 0; i < keyCount; ++i)
        keys.push_back(makeKey(settingName(i)));
    std::shuffle(keys.begin(), keys.end(), std::mt19937(static_cast<unsigned>(state.thread_index())));
    return keys;
}

Owned<BaseString> makeString(const std::string& text) {
    return BaseString::stringWithText(text);
}

void lookUpInDictionary(benchmark::State& state) {
    static const auto& settings = *new Owned<BaseDictionary>([] {
        auto result = makeObject<BaseDictionary>();
        for (int i = 0; i < keyCount; ++i)
            result->setObjectForKey(makeString(settingName(i)), makeString(settingName(i)));
        return result;
    }());
    const auto keys = shuffledKeys(state, makeString);
    size_t i = 0;
    for (auto _ : state) {
        const Owned<BaseObject> value = BaseDictionary::objectForKey(settings, keys[i]);
        benchmark::DoNotOptimize(value.get());
        i = i + 1 == keys.size() ? 0 : i + 1;
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(lookUpInDictionary)->Threads(1)->Threads(8)->UseRealTime();

void lookUpInStandardMap(benchmark::State& state) {
    static std::shared_mutex mutex;
    static const auto& settings = *new std::unordered_map<std::string, std::shared_ptr<std::string>>([] {
        std::unordered_map<std::string, std::shared_ptr<std::string>> result;
        for (int i = 0; i < keyCount; ++i)
            result[settingName(i)] = std::make_shared<std::string>(settingName(i));
        return result;
    }());
    const auto keys = shuffledKeys<std::string>(state, [](const std::string& name) { return name; });
    size_t i = 0;
    for (auto _ : state) {
        const std::shared_ptr<std::string> value = [&] {
            const std::shared_lock guard(mutex);
            return settings.find(keys[i])->second;
        }();
        benchmark::DoNotOptimize(value.get());
        i = i + 1 == keys.size() ? 0 : i + 1;
    }
    state.SetItemsProcessed(state.iterations());
}
BENCHMARK(lookUpInStandardMap)->Threads(1)->Threads(8)->UseRealTime();
} // namespace
