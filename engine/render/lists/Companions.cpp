// Whoever sits in a vehicle thins out with it, and so does what he carries. Threads add them and vehicles in any order, so
// those who are near the player wait until all vehicles are known.
#include "engine/render/lists/MeshListParts.h"
#include "engine/render/meshes/Libraries.h"
#include "engine/scene/SceneObject.h"

namespace engine {

// A house or a tree goes with nobody.
bool InstanceDraft::MustWait(float radius) const {
    constexpr float Largest = 1.2f;  // metres: a gun
    return !leastThinness_ && !whole_ &&
           (IsPerson() || (object_ && radius < Largest && !look_.State.Mesh->Has(Surface::Wheel)));
}

void InstanceDraft::AddAsCompanion() const {
    std::vector<Placement>& bones = part_.BonesOfCompanions;
    part_.Companions.push_back({.Mesh = mesh_,
                                .MaterialKey = look_.MaterialKey,
                                .Drawn = drawn_,
                                .Object = object_,
                                .IsPerson = IsPerson(),
                                .IsLeftOut = isLeftOut_,
                                .FirstBone = static_cast<uint32_t>(bones.size()),
                                .Bones = static_cast<uint32_t>(skin_.size()),
                                .Numbers = numbers_});
    bones.insert(bones.end(), skin_.begin(), skin_.end());
}

InstanceDraft::InstanceDraft(MeshList& list, const MeshList::Companion& companion)
    : InstanceDraft(list, companion.Mesh, companion.MaterialKey,
                    companion.MaterialKey & 1 ? nullptr : std::bit_cast<const Material*>(companion.MaterialKey)) {
    drawn_ = companion.Drawn;
    object_ = companion.Object;
    isLeftOut_ = companion.IsLeftOut;
    numbers_ = companion.Numbers;
}

// A policeman who shoots sits on the sill of his window, partly outside.
static bool SitsIn(const PlacedMesh& vehicle, const Vec3& body) {
    constexpr Vec3 Outside(0.25f, 0.6f, 0.1f);  // metres
    const Vec3 off = glm::abs(vehicle.Place.Inverse().ToWorld(body) - vehicle.Mesh->Bounds.Center);
    return glm::all(glm::lessThan(off, vehicle.Mesh->Bounds.Size / 2.0f + Outside));
}

void MeshList::AddCompanions() {
    constexpr float PlayersRadius = 0.4f;  // metres. He may lean against a car
    const auto thinnessOf = [&](const Companion& companion) {
        const Meshes::Entry* mesh = Meshes::Find(companion.Mesh);
        const Vec3 middle = mesh ? companion.Drawn.Place.ToWorld(mesh->Bounds.Center) : companion.Drawn.Place.Position;
        if (companion.IsPerson && Length(Flat(middle - from_.OpensFor->Feet)) < PlayersRadius) return uint8_t{0};
        uint8_t most = 0;
        for (const auto& part : parts_) {
            for (const ThinnedWhole& whole : part->Thinned) {
                const bool isVehicle = whole.Thing.Mesh->Has(Surface::Wheel);
                const bool goesAlong = companion.IsPerson ? isVehicle && SitsIn(whole.Thing, middle)
                                                          : whole.Hips && companion.Object->IsBelow(*whole.Hips);
                if (goesAlong) most = std::max(most, whole.Thinness);
            }
        }
        return most;
    };
    for (const bool arePeople : {true, false}) {  // what they carry comes after them
        for (const auto& part : parts_) {
            for (const Companion& companion : part->Companions) {
                if (companion.IsPerson != arePeople) continue;
                InstanceDraft draft(*this, companion);
                draft.leastThinness_ = thinnessOf(companion);
                draft.AddAt(companion.Drawn.Place,
                            std::span(part->BonesOfCompanions).subspan(companion.FirstBone, companion.Bones));
            }
        }
    }
}

}  // namespace engine
