#pragma once

#include "city/City.h"
#include "engine/scene/Component.h"

namespace city {

// Sets up one feature when a game scene starts: creates its systems, prepares its configuration. The scene bootstrap runs
// the initializers in the order of its list.
class InitializerBase : public Component {
public:
    virtual void Initialize() {}
    virtual void Dispose() {}  // the bootstrap was switched off, or its scene goes
};

// Has something to do before the scene's entities are waited for ...
struct IPreInitializer {
    virtual void PreInitialize() = 0;

protected:
    ~IPreInitializer() = default;
};

// ... or after everything else has started.
struct ILateInitializer {
    virtual void LateInitialize() = 0;

protected:
    ~ILateInitializer() = default;
};

}  // namespace city
