// Whoever sits in a vehicle thins out with it, and so does whatever hangs on something: a door, or what somebody carries.
// Threads add them in any order, so near the player they wait until all others are known.
#include "engine/render/lists/MeshListParts.h"
#include "engine/render/meshes/Libraries.h"
#include "engine/scene/SceneObject.h"

#include <algorithm>
#include <map>

namespace engine {

bool InstanceDraft::MustWait() const {
    return !leastThinness_ && (IsPerson() || whole_ != 0 || (object_ && object_->Parent()));
}

void InstanceDraft::AddAsCompanion() const {
    std::vector<Placement>& bones = part_.BonesOfCompanions;
    part_.Companions.push_back({.Mesh = mesh_,
                                .MaterialKey = look_.MaterialKey,
                                .Drawn = drawn_,
                                .Object = object_,
                                .Whole = whole_,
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
    whole_ = companion.Whole;
    isLeftOut_ = companion.IsLeftOut;
    numbers_ = companion.Numbers;
}

// A policeman who shoots sits on the sill of his window, partly outside.
static bool SitsIn(const PlacedMesh& vehicle, const Vec3& body) {
    constexpr Vec3 Outside(0.25f, 0.6f, 0.1f);  // metres
    const Vec3 off = glm::abs(vehicle.Place.Inverse().ToWorld(body) - vehicle.Mesh->Bounds.Center);
    return glm::all(glm::lessThan(off, vehicle.Mesh->Bounds.Size / 2.0f + Outside));
}

// First the vehicles, then who may sit in them, then all the rest; and each thing before what hangs on it.
static int OrderOf(const SceneObject* object, const Meshes::Entry* mesh, bool isPerson) {
    constexpr int Deepest = 1000;
    if (isPerson) return Deepest;
    int depth = mesh && mesh->Has(Surface::Wheel) ? 0 : Deepest + 1;
    for (; object; object = object->Parent()) ++depth;
    return depth;
}

// Each car of a train hides the player in its turn, or comes near the eye.
std::map<uint32_t, uint8_t> MeshList::ThinnessOfWholes() {
    constexpr auto Most = static_cast<int>(SightLine::ThinnestVehicle * DrawnInstance::ThinnessSteps + 0.5f);
    std::map<uint32_t, uint8_t> wholes;
    for (const auto& part : parts_) {
        for (const Companion& each : part->Companions) {
            if (each.Whole == 0) continue;
            const InstanceDraft draft(*this, each);
            const SightLine::Cut cut = sight_->Of({each.Drawn.Place, draft.look_.State.Mesh, draft.look_.Far});
            uint8_t& thinness = wholes[each.Whole];
            thinness = std::max(thinness, std::min<uint8_t>(cut.Style, Most * DrawnInstance::FirstThinnessBit));
        }
    }
    return wholes;
}

void MeshList::AddCompanions() {
    struct Waiting {
        int Order;
        const Part* Owner;
        const Companion* Thing;
        Vec3 Middle;
    };
    std::vector<Waiting> waiting;
    for (const auto& part : parts_) {
        for (const Companion& each : part->Companions) {
            const Meshes::Entry* mesh = Meshes::Find(each.Mesh);
            const Vec3 middle = each.Drawn.Place.ToWorld(mesh ? mesh->Bounds.Center : Zero);
            waiting.push_back({OrderOf(each.Object, mesh, each.IsPerson), part.get(), &each, middle});
        }
    }
    std::ranges::stable_sort(waiting, {}, &Waiting::Order);
    const std::map<uint32_t, uint8_t> wholes = ThinnessOfWholes();
    for (const auto& [order, owner, companion, middle] : waiting) {
        const bool isPerson = companion->IsPerson, isHis = isPerson && sight_->IsHis(middle);  // he may lean against a car
        InstanceDraft draft(*this, *companion);
        draft.leastThinness_ = companion->Whole != 0 ? wholes.at(companion->Whole) : 0;
        for (const auto& part : parts_) {
            for (const ThinnedThing& whole : part->Thinned) {
                const bool isPart = !isPerson && whole.Object && companion->Object && companion->Object->IsBelow(*whole.Object);
                const bool isRider = isPerson && !isHis && whole.Thing.Mesh->Has(Surface::Wheel) && SitsIn(whole.Thing, middle);
                if (isPart || isRider) draft.leastThinness_ = std::max(*draft.leastThinness_, whole.Thinness);
                draft.isPart_ |= isPart;
            }
        }
        draft.AddAt(companion->Drawn.Place,
                    std::span(owner->BonesOfCompanions).subspan(companion->FirstBone, companion->Bones));
    }
}

}  // namespace engine
