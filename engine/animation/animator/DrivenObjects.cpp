/*
 * Ties the slots of a controller to objects and component fields, mixes one value per slot, and
 * writes the result back. The constructor records how everything was found in rest_, and each Mix
 * starts from that. Mix then goes through the layers from the bottom up: the clips of a layer are
 * summed by slot, and the sums either cover the pose so far or are added on top of it.
 * MoveSilently and Finish are two halves of the writing: the first sets transforms without telling
 * anyone, the second reports them and sets fields and activity, which may run hooks.
 */
#include "engine/animation/animator/DrivenObjects.h"

#include "engine/base/Log.h"
#include "engine/scene/FieldTypes.h"

#include <cstring>

namespace engine {

namespace {

template <typename T>
bool Is(const Field& field) {
    // Types are told apart by the address of their one descriptor.
    return field.Type == &detail::FieldTypeOf<T>();
}

// 0 for bool and int too, so Read and Write have to deal with those two before they copy floats.
size_t FloatsIn(const Field& field) {
    return Is<float>(field) ? 1 : Is<Vec2>(field) ? 2 : Is<Vec3>(field) ? 3 : Is<Vec4>(field) || Is<Color>(field) ? 4 : 0;
}

// None for a field that is not made of numbers.
std::optional<Vec4> Read(const Field& field, const Component& owner) {
    const void* stored = field.In(&owner);
    if (Is<bool>(field)) return Vec4(*static_cast<const bool*>(stored) ? 1 : 0);
    if (Is<int>(field)) return Vec4(static_cast<float>(*static_cast<const int*>(stored)));
    if (FloatsIn(field) == 0) return std::nullopt;
    // Numbers that the field does not have stay 0, so two readings of the same field can be
    // compared as a whole.
    Vec4 value(0);
    // Relies on Vec4 keeping its four floats in a row from x on.
    std::memcpy(&value.x, stored, FloatsIn(field) * sizeof(float));
    return value;
}

// Changed is called only if the stored value differs after rounding and clamping. An int field at
// 2 with a maximum of 2 that is given 2.6 becomes 3, is clamped back to 2, and nobody is told.
void Write(const Field& field, Component& owner, const Vec4& value) {
    const std::optional<Vec4> before = Read(field, owner);
    void* stored = field.In(&owner);
    if (Is<bool>(field)) *static_cast<bool*>(stored) = value.x >= 0.5f;
    else if (Is<int>(field)) *static_cast<int*>(stored) = static_cast<int>(std::lround(value.x));
    else std::memcpy(stored, &value.x, FloatsIn(field) * sizeof(float));
    if (field.HasRange()) field.Type->Clamp(stored, field.Min, field.Max);
    if (field.Changed && Read(field, owner) != before) field.Changed(&owner);
}

// Mixed turns are sums and no longer of length 1: (0, 0, 0, 0.5) becomes (0, 0, 0, 1). The lower
// bound keeps an all-zero value from dividing by 0; it stays zero.
Quat UnitTurn(const Vec4& value) { return TurnOf(value * (1 / std::sqrt(std::max(Dot(value, value), 1e-20f)))); }

}  // namespace

DrivenObjects::DrivenObjects(const ControllerGraph& graph, SceneObject& root)
    : rest_(graph.Slots.size(), Vec4(0, 0, 0, 1)), uses_(graph.Slots.size()) {
    // One entry for each slot, null where nothing was found, so that BindLayers can use the slot
    // as the index.
    std::vector<SceneObject*> objects;
    for (const Track& track : graph.Slots) {
        const auto slot = static_cast<uint32_t>(objects.size());
        SceneObject* object = objects.emplace_back(track.Object.empty() ? &root : root.FindBelow(track.Object));
        // Set even if binding fails, since the clips still sum into such a slot and have to treat
        // it as a turn.
        uses_[slot].IsTurn = track.Drives == Channel::Turn;
        if (!object || !Bind(track, slot, *object, object == &root)) {
            Log::Warning("{}: a clip cannot drive '{}{}{}' of {}", graph.Source, track.Object, track.Field.empty() ? "" : ":",
                         track.Field, root.Name());
        }
    }
    BindLayers(graph, root, objects);
    // Only the topmost moved objects are kept for reporting. If hips, spine and hand are moved,
    // and each hangs on the one before, tops_ holds just the hips.
    for (const Moved& moved : moved_) {
        const auto isAbove = [&](const Moved& other) { return moved.Object->IsBelow(*other.Object); };
        if (std::ranges::none_of(moved_, isAbove)) tops_.push_back(moved.Object);
    }
    const auto limbs = detail::ChoicesOfEnum<Limb>();
    // The order of the names must be that of the Limb values, since End uses the value as the
    // index.
    for (size_t limb = 0; limb < ends_.size(); ++limb) ends_[limb] = root.FindBelow(limbs[limb]);
    // A Finish before the first Mix thus writes what was found.
    pose_ = rest_;
}

bool DrivenObjects::Bind(const Track& track, uint32_t slot, SceneObject& object, bool isRoot) {
    if (track.Drives == Channel::Field) return BindField(track.Field, slot, object);
    // The animator's own object takes scale and fields only. Were a clip to switch it off, the
    // animator would no longer be advanced and could not switch it on again.
    if (isRoot && track.Drives != Channel::Scale) return false;
    if (track.Drives == Channel::Activity) {
        switched_.push_back({object, slot});
        rest_[slot] = Vec4(object.IsActive() ? 1 : 0);
        return true;
    }
    // An object has one entry however many of its channels are driven, so that place, turn and
    // scale are set in a single move.
    const auto known = std::ranges::find(moved_, Ref(object), &Moved::Object);
    Moved& moved = known == moved_.end() ? moved_.emplace_back(Moved{object}) : *known;
    if (track.Drives == Channel::Place) rest_[moved.Place = slot] = Vec4(object.LocalPosition(), 0);
    else if (track.Drives == Channel::Turn) rest_[moved.Turn = slot] = ValueOf(object.LocalRotation());
    else rest_[moved.Scale = slot] = Vec4(object.LocalScale(), 0);
    return true;
}

// "PointLamp.intensity" is cut at the first dot into the component and its field. Only the first
// component of that name is tried: if it lacks the field, or the field holds no numbers, the track
// is not bound.
bool DrivenObjects::BindField(std::string_view address, uint32_t slot, const SceneObject& object) {
    const size_t dot = address.find('.');
    for (Component* component : object.Components()) {
        if (!component->Type().IsCalled(address.substr(0, dot))) continue;
        const Field* field = component->Type().FindField(address.substr(dot + 1));
        const std::optional<Vec4> value = field ? Read(*field, *component) : std::nullopt;
        if (!value) return false;
        fields_.push_back({component, field, slot});
        rest_[slot] = *value;
        return true;
    }
    return false;
}

void DrivenObjects::BindLayers(const ControllerGraph& graph, const SceneObject& root, std::span<SceneObject* const> objects) {
    const auto find = [&](const ControllerGraph::Layer& layer, const std::string& name) {
        const SceneObject* bone = root.FindBelow(name);
        if (!bone) Log::Warning("{}: a layer names the bone '{}', which {} does not have", layer.Source, name, root.Name());
        return bone;
    };
    // NoSlot both for an object that nothing moves and for one whose turn no clip drives.
    const auto turnOf = [&](const SceneObject* object) {
        const auto moved = std::ranges::find_if(moved_, [&](const Moved& one) { return one.Object == object; });
        return moved == moved_.end() ? NoSlot : moved->Turn;
    };
    for (const ControllerGraph::Layer& layer : graph.Layers) {
        // steady_ grows by one per layer further down, so its size here is the index of the layer
        // at hand. The masks have 32 bits, so the index has to stay below 32.
        const auto allow = [&, bit = 1u << steady_.size()](const SceneObject* top, bool allowed) {
            // A bone that was not found comes as null and changes nothing.
            for (size_t slot = 0; top && slot < objects.size(); ++slot) {
                if (!objects[slot] || (objects[slot] != top && !objects[slot]->IsBelow(*top))) continue;
                uses_[slot].Layers = allowed ? uses_[slot].Layers | bit : uses_[slot].Layers & ~bit;
            }
        };
        if (layer.Bones.empty()) allow(&root, true);
        for (const std::string& name : layer.Bones) allow(find(layer, name), true);
        // Has to follow Bones, since it takes bits away again: with Bones naming a spine and
        // Except an arm below it, the arm first gets the bit and then loses it.
        for (const std::string& name : layer.Except) allow(find(layer, name), false);
        addingLayers_ |= uint32_t{layer.Adds} << steady_.size();
        Steady& steady = steady_.emplace_back();
        for (const std::string& name : layer.Steady) {
            const SceneObject* bone = find(layer, name);
            // Set again until a bone has been taken, so the parent belongs to the first bone that
            // has a turn slot.
            if (bone && steady.Bones.empty()) steady.Parent = turnOf(bone->Parent());
            if (const uint32_t slot = bone ? turnOf(bone) : NoSlot; slot != NoSlot) steady.Bones.push_back(slot);
        }
    }
}

void DrivenObjects::Mix(const StateMachines& machines) {
    // Kept for each thread, so that the workers do not share it and its memory is reused from one
    // animator to the next.
    thread_local std::vector<Sum> sums;
    // The objects lie all over the memory. They are fetched while the pose is mixed.
    for (const Moved& moved : moved_) {
        if (const SceneObject* object = moved.Object.Get()) __builtin_prefetch(&object->LocalRotation(), /*for writing*/ 1);
    }
    // Each mix begins at rest, so a slot that no clip drives any more returns to how it was found.
    pose_ = rest_;
    for (size_t index = 0; index < machines.Layers.size(); ++index) {
        const StateMachines::Layer& layer = machines.Layers[index];
        // A lone state without clips leaves the layers below as they are. While it fades with
        // another state, it only lowers the summed weight, and Cover lets the lower pose through.
        if (layer.Weight == 0 || (layer.Playing.size() == 1 && layer.Playing[0].State->Clips.empty())) continue;
        sums.assign(pose_.size(), {});
        if (addingLayers_ >> index & 1) {
            for (const Playback& playback : layer.Playing) AddChanges(playback, sums);
            PutOnTop(index, layer.Weight, sums);
            continue;
        }
        for (const Playback& playback : layer.Playing) Add(playback, sums);
        // Before Cover, since it compares the layer with the pose of the layers below.
        Steer(steady_[index], sums);
        Cover(index, layer.Weight, sums);
    }
}

void DrivenObjects::Add(const Playback& playback, std::span<Sum> sums) const {
    for (size_t i = 0; i < playback.State->Clips.size(); ++i) {
        const float weight = playback.Weight * playback.Shares[i];
        if (weight == 0) continue;
        const ControllerGraph::Clip& clip = playback.State->Clips[i];
        const Motion::Moment moment = clip.Data->At(playback.Clocks[Playback::ClockOf(*clip.Data)].Time);
        for (size_t track = 0; track < clip.Slots.size(); ++track) {
            const uint32_t slot = clip.Slots[track];
            const Vec4 value = moment[track];
            Sum& sum = sums[slot];
            // Opposite quaternions are the same turn but would cancel out. (0, 0, 0, 1) and (0, 0,
            // 0, -1) at half weight each would sum to nothing; with the sign turned they give w =
            // 1.
            sum.Value += value * (uses_[slot].IsTurn && Dot(value, sum.Value) < 0 ? -weight : weight);
            sum.Weight += weight;
        }
    }
}

void DrivenObjects::AddChanges(const Playback& playback, std::span<Sum> sums) const {
    for (size_t i = 0; i < playback.State->Clips.size(); ++i) {
        const float weight = playback.Weight * playback.Shares[i];
        if (weight == 0) continue;
        const ControllerGraph::Clip& clip = playback.State->Clips[i];
        const Motion::Moment start = clip.Data->At(0);
        const Motion::Moment moment = clip.Data->At(playback.Clocks[Playback::ClockOf(*clip.Data)].Time);
        for (size_t track = 0; track < clip.Slots.size(); ++track) {
            Sum& sum = sums[clip.Slots[track]];
            sum.Weight += weight;
            if (!uses_[clip.Slots[track]].IsTurn) {
                sum.Value += (moment[track] - start[track]) * weight;
                continue;
            }
            // The change stands on the left: change * start gives the moment's turn. PutOnTop
            // multiplies on the same side.
            const Vec4 change = ValueOf(UnitTurn(moment[track]) * Conjugate(UnitTurn(start[track])));
            // Brought to the side of the identity, since PutOnTop fills up with (0, 0, 0, 1).
            sum.Value += change * (change.w < 0 ? -weight : weight);
        }
    }
}

// The steady bones make up for the difference between their parent in this layer's clips and in the pose so far.
void DrivenObjects::Steer(const Steady& steady, std::span<Sum> sums) const {
    if (steady.Parent == NoSlot) return;
    const Sum& parent = sums[steady.Parent];
    const Quat meant = UnitTurn(parent.Weight > 0 ? parent.Value : rest_[steady.Parent]);
    // Chosen so that the pose's parent turn times the twist is the parent turn that the clips
    // meant.
    const Quat twist = Conjugate(UnitTurn(pose_[steady.Parent])) * meant;
    Quat inClips = Identity, above = Identity;  // seen from the parent
    for (size_t i = 0; i < steady.Bones.size(); ++i) {
        Sum& sum = sums[steady.Bones[i]];
        if (sum.Weight == 0) return;
        inClips = inClips * UnitTurn(sum.Value);
        // Bone i of n takes (i + 1) / n of the twist: with two bones the first takes half, the
        // second all. The last one therefore faces as in the clips, while the bend is spread over
        // the chain.
        const Quat turned =
            Slerp(Identity, twist, static_cast<float>(i + 1) / static_cast<float>(steady.Bones.size())) * inClips;
        // Back from the parent's view to that of the bone before, and scaled by the weight again,
        // since Cover expects a weighted sum.
        sum.Value = ValueOf(Conjugate(above) * turned) * sum.Weight;
        above = turned;
    }
}

void DrivenObjects::Cover(size_t layer, float weight, std::span<const Sum> sums) {
    for (size_t slot = 0; slot < sums.size(); ++slot) {
        const Sum& sum = sums[slot];
        if (sum.Weight == 0 || !(uses_[slot].Layers >> layer & 1)) continue;
        const bool isOpposed = uses_[slot].IsTurn && Dot(sum.Value, pose_[slot]) < 0;
        // sum.Value already carries its weights, so the pose gives up just that part. With layer
        // weight 1, a pose of 4 and a clip value of 8 at weight 0.25, the sum is 2 and the result
        // 4 * 0.75 + 2 = 5. Turns are not brought to unit length here but where they are used.
        pose_[slot] = pose_[slot] * (1 - weight * sum.Weight) + sum.Value * (isOpposed ? -weight : weight);
    }
}

void DrivenObjects::PutOnTop(size_t layer, float weight, std::span<const Sum> sums) {
    for (size_t slot = 0; slot < sums.size(); ++slot) {
        const Sum& sum = sums[slot];
        if (sum.Weight == 0 || !(uses_[slot].Layers >> layer & 1)) continue;
        if (!uses_[slot].IsTurn) {
            pose_[slot] += sum.Value * weight;
            continue;
        }
        // What is missing to a weight of 1 is filled with the identity, so that a half weight
        // gives about half of the turn.
        const Vec4 change = sum.Value * weight + Vec4(0, 0, 0, 1 - weight * sum.Weight);
        pose_[slot] = ValueOf(UnitTurn(change) * UnitTurn(pose_[slot]));
    }
}

void DrivenObjects::MoveSilently() const {
    for (const Moved& moved : moved_) {
        SceneObject* object = moved.Object.Get();
        if (!object) continue;
        // A channel without a slot is given back as the object has it now, so other code can drive
        // it beside the clips.
        object->MoveSilently(moved.Place == NoSlot ? object->LocalPosition() : Vec3(pose_[moved.Place]),
                             moved.Turn == NoSlot ? object->LocalRotation() : UnitTurn(pose_[moved.Turn]),
                             moved.Scale == NoSlot ? object->LocalScale() : Vec3(pose_[moved.Scale]));
    }
}

// The moves are reported before fields and activity change, so hooks of those find the transforms
// settled. Each step may destroy an object of a later one, hence a test at every entry.
void DrivenObjects::Finish() const {
    for (const Ref<SceneObject>& top : tops_) {
        if (top) top->ReportMove();
    }
    for (const DrivenField& field : fields_) {
        if (field.Owner) Write(*field.Which, *field.Owner, pose_[field.Slot]);
    }
    for (const auto& [object, slot] : switched_) {
        // A mixed activity switches at the middle: on at weight 0.4 over off gives 0.4, which is
        // off.
        if (object) object->SetActive(pose_[slot].x >= 0.5f);
    }
}

}  // namespace engine
