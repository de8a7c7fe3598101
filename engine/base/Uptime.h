#pragma once

namespace engine {

// The seconds that have passed for the current peer: the sum of its frames, none cut short as the game's clock cuts them.
// It stands still during a frame.
double Uptime();
void AdvanceUptime(double seconds);  // called by the stage, or by a loop that has none

}  // namespace engine
