#pragma once

namespace engine {
class Stage;
}

namespace city {

// A street that was drawn or widened later leaves benches, crowds and footpaths where they were put down.
void WarnOfThingsInLanes(const Stage& stage);

}  // namespace city
