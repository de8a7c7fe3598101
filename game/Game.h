#pragma once

// Game code uses the engine's names as its own.
namespace engine {}
namespace game {
using namespace engine;
}
