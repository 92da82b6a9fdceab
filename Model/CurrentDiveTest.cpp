#include "Model/CurrentDive.h"

#include "Model/PlannedDiveTest.h"

#include <gtest/gtest.h>

namespace {
constexpr double minute = 60, roomTemperature = 293.15;

// A diver in salt water at sea level who breathes one gas.
class Diver {
public:
    explicit Diver(const char* gas = "Air", double start = 1000, const PN<LoggedDive>& previous = nullptr)
        : dive_(makeObject<CurrentDive>(start, previous, computation_, parameters_)) {
        computation_->setGradientFactors(0.4, 0.85);
        dive_->setCurrentGas(GasBlend::fromName(BaseString::stringWithBytes(gas)).nonNull());
    }
    void stay(double depth, double minutes, double step = 10) {
        for (double end = dive_->getLastSampleTime() + minutes * minute; dive_->getLastSampleTime() < end;)
            sample(depth, std::min(end, dive_->getLastSampleTime() + step));
    }
    void sample(double depth, double time) {
        dive_->addSample(depth, absolutePressureAtDepth(depth, parameters_->getWater()), time,
                         roomTemperature, CurrentDive::Stops::Compute);
    }
    CurrentDive* operator->() const { return dive_.get(); }

private:
    const Owned<ComputationParameters> computation_ = makeObject<ComputationParameters>();
    const Owned<DiveParameters> parameters_ = makeObject<DiveParameters>();
    const Owned<CurrentDive> dive_;
};
} // namespace

TEST(CurrentDive, answersTheWayUp) {
    BaseAutoreleasePool pool;
    const Diver diver;
    EXPECT_EQ(diver->getTimeToSurface(), 0);
    Diver bottom;
    bottom.stay(40, 25);
    EXPECT_GT(bottom->getCurrentStop().depth, 3);
    EXPECT_GT(bottom->getTimeToSurface(), 25 * minute);
    EXPECT_EQ(bottom->getNoDecoTime(), 0);
}
