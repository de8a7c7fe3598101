/*
 * Keeps a sorted list of work for each frame point and runs it when asked. The lists hold bare
 * pointers that are not taken out again, so a FrameWork must outlive every later run of its point.
 */
#include "engine/base/FramePoints.h"

#include "engine/base/CrashReport.h"
#include "engine/base/Guarded.h"

#include <algorithm>
#include <tuple>
#include <vector>

namespace engine {

namespace {

std::vector<const detail::FrameWork*>& WorkAt(FramePoint point) {
    // Being local, the lists are built on first use, before any static FrameWork enters itself.
    static std::vector<const detail::FrameWork*> work[static_cast<size_t>(FramePoint::End) + 1];
    return work[static_cast<size_t>(point)];
}

}  // namespace

detail::FrameWork::FrameWork(FramePoint point, int order, std::string_view name, void (*run)())
    : Order(order), Name(name), Run(run) {
    const auto rank = [](const FrameWork* work) { return std::tuple(work->Order, work->Name); };
    auto& all = WorkAt(point);
    all.insert(std::ranges::upper_bound(all, rank(this), {}, rank), this);
}

void RunFramePoint(FramePoint point) {
    for (const detail::FrameWork* work : WorkAt(point)) {
        const CrashNote note(work->Name);
        RunGuarded(work->Name, work->Run);
    }
}

}  // namespace engine
