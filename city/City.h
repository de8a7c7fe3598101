#pragma once

// City code uses the engine's names as its own.
namespace engine {}
namespace city {
using namespace engine;
}
