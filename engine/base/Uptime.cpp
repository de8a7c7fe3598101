/*
 * Sums seconds for each peer from 0, passing over steps that are not positive.
 */
#include "engine/base/Uptime.h"

#include "engine/base/Peer.h"

namespace engine {

static PerPeer<double> uptime;

double Uptime() { return *uptime; }

void AdvanceUptime(double seconds) {
    if (seconds > 0) *uptime += seconds;
}

}  // namespace engine
