#pragma once

#include "city/utility/SingletonSceneComponent.h"
#include "engine/scene/Event.h"

namespace city {

struct IEntityWorldService {
    // The worlds are about to go. Their entities can still be read.
    Event<> OnEntitySceneUnload;

    virtual ~IEntityWorldService() = default;
    // At the end of the frame in which the routine runs.
    virtual Routine DisposeWorldRoutine(bool autoRecreateWorld = true) = 0;
    virtual void DisposeWorld(bool autoRecreateWorld = true) = 0;
    virtual void CreateWorld() = 0;
};

// Tears the simulation's world down and builds it again, so that a game scene can be loaded anew.
class EntityWorldService : public SingletonSceneComponent<EntityWorldService>, public IEntityWorldService {
public:
    Routine DisposeWorldRoutine(bool autoRecreateWorld = true) override;
    void DisposeWorld(bool autoRecreateWorld = true) override;
    void CreateWorld() override;
};

}  // namespace city
