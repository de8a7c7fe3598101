#include "engine/base/Clock.h"

#include "engine/base/Date.h"

#include <algorithm>

namespace engine {

void Clock::Advance(float realSeconds) {
    const float real = std::clamp(realSeconds, 0.0f, LongestFrame);
    ++now_.Frame;
    now_.UnscaledDelta = real;
    now_.UnscaledElapsed += real;
    now_.Delta = real * Scale;
    now_.Elapsed += now_.Delta;
}

Date Clock::DateNow() const { return date_ ? *date_ : DateOfMachine(); }

void Clock::SetDate(const Date& date) { date_ = std::make_shared<Date>(date); }

bool FixedSteps::Next(double now, float step) {
    // Half a microsecond of grace, or a sum of frames that should equal a sum of steps loses one to rounding.
    if (elapsed_ + step > now + 5e-7) {
        taken_ = 0;
        return false;
    }
    if (taken_ == MostSteps) {
        elapsed_ = now;
        taken_ = 0;
        return false;
    }
    elapsed_ += step;
    ++taken_;
    return true;
}

}  // namespace engine
