#include "engine/people/persons/Ragdoll.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/Contact.h"
#include "engine/physics/Joint.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

namespace engine {

// On the hips. It is switched on only while the ragdoll lies on something and is awake, and brings it to rest.
class RagdollSettling final : public Component {
public:
    void NoteContact(const Contact& contact) {
        constexpr float Steep = 0.5f;  // the cosine from which a face is rather a wall than ground
        SetEnabled(true);
        sinceContact_ = 0;
        for (const ContactPoint& at : contact.Points) {
            if (std::abs(at.Normal.y) < Steep) fromWalls_ += Flat(at.Normal);
            ground_ = std::min(ground_, at.Point.y);
        }
    }

private:
    void OnDisable() override {
        sinceContact_ = INFINITY, seconds_ = calmSeconds_ = kneelingSide_ = sittingSide_ = 0;
        fromWalls_ = Zero;
        ground_ = INFINITY;
    }

    // Once no part moves much, all go to sleep: round limbs would creep on for seconds. Whoever is woken there by another who
    // falls onto him is not pushed about again.
    void OnStep() override {
        constexpr float CalmSpeed = 0.2f, CalmSeconds = 0.25f, PushingSeconds = 2.5f;
        constexpr float Nearby = 0.4f;  // metres
        const float step = GetStage().Time.FixedStep;
        const Person* person = Owner().GetInParents<Person>();
        sinceContact_ += step;
        if (!person || sinceContact_ > CalmSeconds) return SetEnabled(false);
        seconds_ += step;
        const std::vector<RigidBody*> bodies = Owner().GetAllInChildren<RigidBody>();
        const auto moves = [](const RigidBody* body) { return body->IsKinematic() || Length(body->Velocity()) > CalmSpeed; };
        const Push push{.Acceleration = 20 * (1 + seconds_),
                        .FromWalls = NormalizedSafe(std::exchange(fromWalls_, Zero)),
                        .Ground = ground_};
        // In each second to the other side. Pushed now here, now there, it would only writhe.
        if (std::floor(seconds_) != std::floor(seconds_ - step)) kneelingSide_ *= -1, sittingSide_ *= -1;
        const bool hasLain = settledAt_ && Distance(*settledAt_, Owner().Position()) < Nearby;
        const bool isPushed = !hasLain && seconds_ < PushingSeconds;
        const bool kneels = isPushed && Topple(*person, Bone::Hips, Bone::LeftShin, Bone::RightShin, push, kneelingSide_);
        const bool sits = isPushed && Topple(*person, Bone::Neck, Bone::LeftThigh, Bone::RightThigh, push, sittingSide_);
        const bool stretches = isPushed && StretchOut(*person);
        calmSeconds_ = kneels || sits || stretches || std::ranges::any_of(bodies, moves) ? 0 : calmSeconds_ + step;
        if (calmSeconds_ < CalmSeconds) return;
        for (RigidBody* body : bodies) body->Sleep();
        settledAt_ = Owner().Position();
        SetEnabled(false);
    }

    struct Push {
        float Acceleration = 0;
        Vec3 FromWalls{0, 0, 0};  // a unit vector, or zero
        float Ground = 0;         // its height
    };
    // Joints at their limits, or a wall, would keep a body kneeling, sitting, or on its head and its toes. So a part that stays
    // well above the ground is pushed over, and the two that carry it from below it: first to the side to which it leans, and
    // never into a wall. False when it is down, or only rests on an elbow.
    static bool Topple(const Person& person, Bone top, Bone leftSupport, Bone rightSupport, const Push& push, float& side) {
        constexpr float Raised = 0.38f;  // metres
        constexpr float Fastest = 1;     // m/s
        constexpr float OffWall = 0.5f;  // of the push
        const auto bodyOf = [&](Bone bone) { return person.BoneObject(bone).Get<RigidBody>(); };
        RigidBody *left = bodyOf(leftSupport), *right = bodyOf(rightSupport), *body = bodyOf(top);
        if (!left || !right || !body || body->IsKinematic()) return false;
        if (body->Position().y - push.Ground < Raised) return false;
        if (Length(body->Velocity()) >= Fastest) return true;
        const Vec3 across = Flat(body->Rotation() * Right);
        const float lean = Dot(body->Position() - Lerp(left->Position(), right->Position(), 0.5f), across);
        if (side == 0) side = std::copysign(1.0f, lean);
        Vec3 way = across * side;
        way += push.FromWalls * (std::max(-Dot(way, push.FromWalls), 0.0f) + OffWall);
        const Vec3 acceleration = NormalizedSafe(way) * push.Acceleration;
        body->AddForce(acceleration, ForceMode::Acceleration);
        for (RigidBody* support : {left, right}) support->AddForce(-acceleration, ForceMode::Acceleration);
        return true;
    }

    // Seen from above, somebody on his back with bent knees seems to stand on hands and feet, and so does one who rests on his
    // elbows. So feet are drawn away from the trunk, and elbows from below the shoulders. False when he lies flat.
    static bool StretchOut(const Person& person) {
        constexpr float Straight = 0.75f;            // metres from hip to foot, along the trunk
        constexpr float Propped = 0.17f;             // metres from elbow up to shoulder
        constexpr float AtFoot = 80, AtElbow = 120;  // N
        const float scale = person.recipe ? person.recipe->Scale() : 1;
        const auto placeOf = [&](Bone bone) { return person.BoneObject(bone).Position(); };
        const Vec3 along = NormalizedSafe(Flat(placeOf(Bone::Hips) - placeOf(Bone::Neck)));
        bool stretches = false;
        const auto draw = [&](Bone limb, const Vec3& end, const Vec3& force) {
            constexpr float Fastest = 1.2f;  // m/s
            stretches = true;
            RigidBody* body = person.BoneObject(limb).Get<RigidBody>();
            if (body && Length(body->Velocity()) < Fastest) body->AddForceAt(force, end);
        };
        for (const BodySide side : BothSides) {
            const auto here = [side](Bone right) { return OnSide(side, right); };
            const Vec3 foot = placeOf(here(Bone::RightFoot)), elbow = placeOf(here(Bone::RightForearm));
            if (Dot(foot - placeOf(here(Bone::RightThigh)), along) < Straight * scale)
                draw(here(Bone::RightShin), foot, along * AtFoot);
            if (placeOf(here(Bone::RightUpperArm)).y - elbow.y > Propped * scale)
                draw(here(Bone::RightForearm), elbow, NormalizedSafe(Flat(elbow - placeOf(Bone::Chest))) * AtElbow);
        }
        return stretches;
    }

    float sinceContact_ = INFINITY, seconds_ = 0, calmSeconds_ = 0;
    float kneelingSide_ = 0, sittingSide_ = 0;  // to which it is pushed: -1 or 1
    std::optional<Vec3> settledAt_;             // where the hips came to rest
    Vec3 fromWalls_{0, 0, 0};                   // away from those that it has touched in this step
    float ground_ = INFINITY;                   // the height of the lowest point that it has touched
};
COMPONENT(RagdollSettling) {}

// On all parts of a ragdoll but those that it stands on. It listens to contacts, so it costs nothing while the ragdoll is off.
class RagdollRest final : public Component {
    void OnContactStay(const Contact& contact) override {
        const RigidBody* own = Owner().Get<RigidBody>();
        const Person* person = Owner().GetInParents<Person>();
        if (!person || !own || own->IsKinematic() || own->IsSleeping()) return;
        if (contact.Other->Owner().IsBelow(person->Owner())) return;
        if (auto* settling = Owner().GetInParents<RagdollSettling>()) settling->NoteContact(contact);
    }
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
    if (part.On == Hips) return bone.Add<RagdollSettling>().SetEnabled(false);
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
