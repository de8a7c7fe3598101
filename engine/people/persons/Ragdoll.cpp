#include "engine/people/persons/Ragdoll.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/Contact.h"
#include "engine/physics/Joint.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

// On all parts of a ragdoll but those that it stands on. Once one lies on something and none moves much, all go to sleep:
// round limbs would creep on for seconds. It listens to contacts, so it costs nothing while the ragdoll is off.
class RagdollRest final : public Component {
    void OnContactStay(const Contact& contact) override {
        constexpr float CalmSpeed = 0.2f, CalmSeconds = 0.25f;
        const Person* person = Owner().GetInParents<Person>();
        const RigidBody* own = Owner().Get<RigidBody>();
        if (!person || !own || own->IsKinematic() || own->IsSleeping()) return;
        if (contact.Other->Owner().IsBelow(person->Owner())) return;
        const std::vector<RigidBody*> bodies = person->BoneObject(Bone::Hips).GetAllInChildren<RigidBody>();
        const double now = GetStage().Time.Now().Elapsed;
        const auto moves = [](const RigidBody* body) { return Length(body->Velocity()) > CalmSpeed; };
        if (now - std::exchange(lastContact_, now) > CalmSeconds || std::ranges::any_of(bodies, moves)) calmSince_ = now;
        if (now - calmSince_ < CalmSeconds) return;
        for (RigidBody* body : bodies) body->Sleep();
        calmSince_ = now;
    }

    double lastContact_ = 0, calmSince_ = 0;
};
COMPONENT(RagdollRest) {}

namespace {

using enum Bone;

// A capsule along its bone, and the joint to the part above. The limits are degrees from the relaxed pose: a positive turn
// about x bows the trunk forward and sends a limb back; one about z lifts a right limb outwards.
struct RagdollPart {
    Bone On;
    float Mass;  // kg. None is under 4, since a hit gives all the same impulse
    float Radius, Bottom, Top;
    Vec3 Lower{0, 0, 0}, Upper{0, 0, 0};
    float Friction = 0;  // N m
    float Pivot = 0;     // along the bone. The chest bends for the spine too, which has no body
};
constexpr RagdollPart Parts[] = {
    {Hips, 13, 0.115f, -0.13f, 0.13f},
    {Chest, 19, 0.125f, -0.09f, 0.24f, {-20, -35, -20}, {42, 35, 20}, 8, -0.08f},
    {Neck, 5, 0.09f, 0.04f, 0.27f, {-40, -55, -28}, {45, 55, 28}, 3},
    {RightUpperArm, 4, 0.05f, -0.31f, 0, {-140, -50, -20}, {75, 50, 75}, 2},
    {RightForearm, 4, 0.045f, -0.4f, 0, {-125, -50, 0}, {14, 50, 0}, 1.5f},
    {RightThigh, 8, 0.08f, -0.45f, -0.02f, {-85, -30, -18}, {38, 30, 45}, 4},
    {RightShin, 5, 0.06f, -0.5f, 0, {-5, 0, 0}, {110, 0, 0}, 1.5f},
};

RagdollPart Mirrored(const RagdollPart& right) {
    RagdollPart left = right;
    left.On = OnSide(BodySide::Left, right.On);
    left.Lower = {right.Lower.x, -right.Upper.y, -right.Upper.z};
    left.Upper = {right.Upper.x, -right.Lower.y, -right.Lower.z};
    return left;
}

void Switch(SceneObject& bone, bool on) {
    RigidBody* body = bone.Get<RigidBody>();
    Collider* collider = bone.Get<Collider>();
    if (!body || !collider) return;
    collider->SetEnabled(on);
    body->SetKinematic(!on);
    body->SetDetectsCollisions(on);
}

void AddPart(SceneObject& bone, const RagdollPart& part) {
    RigidBody* above = bone.Parent()->GetInParents<RigidBody>(/*includeInactive=*/true);
    auto& capsule = bone.Add<CapsuleCollider>();
    capsule.SetRadius(part.Radius);
    capsule.SetHeight(part.Top - part.Bottom);
    capsule.SetCenter(Up * (part.Bottom + part.Top) / 2.0f);
    auto& body = bone.Add<RigidBody>();
    body.SetMass(part.Mass);
    body.SetDrag(0.2f);
    body.SetAngularDrag(1);
    body.SetInterpolates(true);
    Switch(bone, /*on=*/false);
    if (part.On != LeftShin && part.On != RightShin) bone.Add<RagdollRest>();
    if (part.On == Hips) return;
    auto& joint = bone.Add<Joint>();
    joint.Connect(above);
    joint.SetAnchor(Up * part.Pivot);
    joint.SetLimits(part.Lower, part.Upper);
    joint.SetFriction(part.Friction);
}

}  // namespace

void AddRagdoll(Person& person) {
    for (const RagdollPart& part : Parts) {
        AddPart(person.BoneObject(part.On), part);
        if (const RagdollPart left = Mirrored(part); left.On != part.On) AddPart(person.BoneObject(left.On), left);
    }
}

void SwitchRagdoll(Person& person, bool on) {
    for (const Bone bone : AllBones) Switch(person.BoneObject(bone), on);
}

}  // namespace engine
