#pragma once

#include "engine/base/Maths.h"
#include "engine/entities/EntityManager.h"

#include <limits>
#include <memory>
#include <vector>

namespace engine {

struct Bounds {
    Vec3 Min = Vec3(std::numeric_limits<float>::quiet_NaN());  // not a number while nothing lies inside
    Vec3 Max = Vec3(std::numeric_limits<float>::quiet_NaN());

    bool IsDefined() const { return Min.x == Min.x; }
    void Include(const Vec3& point);
    bool Contains(const Vec3& point) const;
};

// The section of a scene that an entity is loaded and unloaded with; 0 unless a baking system sets `Section`. Loading fills in
// `Scene`.
struct SceneSection {
    int Scene = 0;
    int Section = 0;
    friend auto operator<=>(const SceneSection&, const SceneSection&) = default;
};

// The immutable result of baking a scene.
class BakedScene {
public:
    struct Part {
        int Section;
        Entity Carrier;  // what the section's own entity starts from
        std::vector<Entity> Entities;
        Bounds Box;  // around all entities with a place
    };

    const EntityManager& Entities() const { return entities_; }
    std::span<const Part> Parts() const { return parts_; }  // section 0 first; it is always there

private:
    friend class Baking;
    EntityManager entities_;
    std::vector<Part> parts_;
};

// Each section has a small entity of its own, which lives as long as the scene is in the world, loaded or not.
struct SceneSectionData {
    int Scene = 0;
    int Section = 0;
    Bounds Box;
};
// On: the section shall be in the world. It comes or goes at the start of the next frame.
struct SectionRequest : Switchable {};
// On while it is in the world.
struct SectionLoaded : Switchable {};
// Bakers and baking systems put this on an entity, with whatever else the section's own entity shall carry.
struct SectionCarrier : BuildTime {
    int Section = 0;
    Bounds Extent;  // what the section's box takes in beyond the places of its entities
};

// Brings a baked scene into the world and requests all its sections. Gives the scene's number there.
int LoadBaked(EntityManager& world, std::shared_ptr<const BakedScene> scene);
// Takes it out again, at once, with all that was loaded of it.
void UnloadBaked(EntityManager& world, int scene);
// Loads and unloads sections as requested, at once. Worlds to play in do so by themselves in each frame.
void UpdateSections(EntityManager& world);

}  // namespace engine
