#pragma once

#include "city/City.h"
#include "engine/entities/Transforms.h"

// Props are the small things of a street that have a body of their own: light posts, hydrants, bins, benches. Whatever moves
// one out of its place damages it, and it is put back once nobody is near. Its tags are its state:
//
//     intact                 all off
//     found displaced        PropsProcessDamageTag
//     damaged                PropsDamagedTag (city/graph/Components.h, as is LightPropTag)
//     reset requested        PropsDamagedTag, PropsResetTag
//     custom reset pending   PropsDamagedTag, PropsCustomResetTag
namespace city {

enum class VFXType : int32_t;

// Where it was placed, in the world.
struct PropsComponent {
    Vec3 InitialPosition{0, 0, 0};
    Vec3 InitialForward{0, 0, 1};
    Vec3 InitialUp{0, 1, 0};
    uint32_t CollidesWith = ~0u;  // its CollisionCategories while it stands
};

struct PropsProcessDamageTag : Switchable {};  // its kind has yet to react
struct PropsResetTag : Switchable {};          // it is to be put back
// It stands again, and its kind has yet to undo its reaction. Only kinds that react have this tag.
struct PropsCustomResetTag : Switchable {};

// What was baked from the objects below a prop, such as the lamps of a post. They have no Parent, which would cost time in
// every frame, and are carried along only while the prop moves.
struct PropPartElement : BufferElement {
    Entity Part;
    LocalTransform Place;  // in the prop
};

// The ground that a solid part of a prop takes up, in the prop. Characters get round it.
struct PropGroundElement : BufferElement {
    Vec3 Middle{0, 0, 0};
    Quat Rotation = Identity;
    Vec3 Size{0, 0, 0};
};

// On a bench. Nobody comes to sit down while it is damaged.
struct PropSeatsComponent {
    Vec3 Node{0, 0, 0};  // where people go who want to sit
};

struct HydrantTag {};
struct PropsVFXData {
    Entity RelatedEntity;  // of the effect that runs; null: none
    city::VFXType VFXType{};
};
// On the entity of a hydrant's effect. The effect follows it, and returns to its pool when it is gone.
struct PropsVFXSource {
    Entity Prop;
};

}  // namespace city
