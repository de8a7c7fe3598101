#pragma once

#include "engine/base/Peer.h"

namespace engine {

inline PerPeer<bool> IsCapsLockOn;  // a window keeps it true

}  // namespace engine
