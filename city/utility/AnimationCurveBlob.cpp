/*
 * Turns a curve into a table of evenly spaced samples and reads it back by blending neighbours.
 * Build does the costly curve evaluation once, and Evaluate then needs only the table and its time
 * range. With keys from 2 to 6 and four intervals there are five samples, so time 4.5 falls at
 * place 2.5, halfway between samples 2 and 3.
 */
#include "city/utility/AnimationCurveBlob.h"

#include <algorithm>

namespace city {

AnimationCurveBlob AnimationCurveBlob::Build(const Curve& curve, int intervalCount) {
    AnimationCurveBlob table;
    intervalCount = std::max(intervalCount, 1);
    table.sampledValues.resize(intervalCount + 1);
    // The table is already filled with zeros here, so front() and back() are not reached without
    // keys.
    if (curve.Keys().empty()) return table;
    const float start = curve.Keys().front().Time, end = curve.Keys().back().Time;
    const float step = (end - start) / intervalCount;
    for (int i = 0; i <= intervalCount; ++i) table.sampledValues[i] = curve.Evaluate(start + step * i);
    table.timeRange = {start, end};
    return table;
}

float AnimationCurveBlob::Evaluate(float time) const {
    if (sampledValues.empty()) return 0;
    const auto [start, end] = std::pair(timeRange.x, timeRange.y);
    if (!(time < end)) return sampledValues.back();  // also for not-a-number
    // With this and the test above, a range of zero length never gets to the division below.
    if (time <= start) return sampledValues.front();
    const int last = static_cast<int>(sampledValues.size()) - 1;
    const float place = (time - start) / (end - start) * last;
    const int index = static_cast<int>(place);
    // Rounding can lift the place to the last index, where index + 1 would read past the end.
    return index >= last ? sampledValues.back() : Lerp(sampledValues[index], sampledValues[index + 1], place - index);
}

}  // namespace city
