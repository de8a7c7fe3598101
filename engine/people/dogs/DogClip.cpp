// How dogs stand, sit and run. Legs are solved in the plane that they swing in.
#include "engine/animation/Keyframes.h"
#include "engine/people/dogs/DogSkeleton.h"
#include "engine/scene/Describe.h"

namespace engine {

ASSET(DogClip) {
    field.Base<AnimationClip>();
    field("act", &DogClip::act);
    field("speed", &DogClip::speed).Range(0.3, 8).Unit("m/s").Help("Of a stride");
}

namespace {

using enum DogBone;

float Sine(float turns) { return std::sin(2 * Pi * turns); }
float Cosine(float turns) { return std::cos(2 * Pi * turns); }

// Degrees forward from straight down, in the plane across x.
float LeanOf(const Vec3& way) { return std::atan2(way.z, -way.y) * RadiansToDegrees; }
// The inverse of LeanOf: 0 gives straight down, and 90 gives straight ahead along z.
Vec3 Leaning(float degrees) { return AngleAxis(-degrees, Right) * -Up; }

// All is seen from the dog's object. Turns are degrees: the nose down, to the right, and leaning to the left.
struct DogStance {
    struct Leg {
        Vec3 Paw;        // its joint
        float Instep;    // how far the bone above the paw leans
        float Toes = 0;  // degrees that they point down
    };
    Vec3 HipsPlace = dog::PositionOf(DogBone::Hips);
    Vec3 Hips{0, 0, 0}, Spine{0, 0, 0}, Chest{0, 0, 0}, Neck{0, 0, 0}, Head{0, 0, 0};
    Vec3 TailRoot{0, 0, 0}, Tail{0, 0, 0};  // seen from the bone before
    float Ears = 0;                         // outwards
    std::array<Leg, 2> Front, Hind;         // the left one first
};

// Takes bones of the right side, and reads the lean off the resting skeleton: from RightWrist to
// RightPaw it is 75 mm down and 17 mm ahead, so about 12.8 degrees.
DogStance::Leg Standing(DogBone instep, DogBone paw) {
    const Vec3 at = dog::PositionOf(paw);
    return {at, LeanOf(at - dog::PositionOf(instep))};
}

// Turns a stance into a turn for each bone. While it is built, turns and places are kept in the
// dog's space, which lets the legs aim at points on the ground; Turn makes them relative to the
// parent afterwards.
class DogPose {
public:
    explicit DogPose(const DogStance& stance) {
        places_[Hips] = stance.HipsPlace;
        // The trunk, neck and head are each given as seen from the dog, so they do not add up: a
        // chest at -34 on a spine at -50 is bent by 16 at its joint. The tail below is different,
        // and multiplies by the bone before.
        Place(Hips, FromEuler(stance.Hips));
        Place(Spine, FromEuler(stance.Spine));
        Place(Chest, FromEuler(stance.Chest));
        Place(Neck, FromEuler(stance.Neck));
        Place(Head, FromEuler(stance.Head));
        Place(TailRoot, turns_[Hips] * FromEuler(stance.TailRoot));
        Place(Tail, turns_[TailRoot] * FromEuler(stance.Tail));
        // The tip takes the tail's turn once more, so that the curl goes on to the end.
        Place(TailTip, turns_[Tail] * FromEuler(stance.Tail));
        for (const bool isLeft : {true, false}) {
            const auto own = [&](DogBone right) { return isLeft ? dog::OnLeft(right) : right; };
            Place(own(RightEar), turns_[Head] * AngleAxis(isLeft ? -stance.Ears : stance.Ears, Forward));
            const DogStance::Leg &front = stance.Front[isLeft ? 0 : 1], &hind = stance.Hind[isLeft ? 0 : 1];
            // The shoulder blade swings along, and lengthens the stride.
            const float reach = front.Paw.z - places_[Chest].z - (dog::PositionOf(RightPaw) - dog::PositionOf(Chest)).z;
            // `reach` is how much farther ahead of the chest the paw is than at rest. 0.1 m ahead
            // swings the blade forward by 10 degrees, and from 0.22 m on it stays at 22. It must
            // be placed before the leg, which hangs from it.
            Place(own(RightShoulder), turns_[Chest] * AngleAxis(std::clamp(-100 * reach, -22.0f, 22.0f), Right));
            Leg({own(RightUpperArm), own(RightForearm), own(RightWrist), own(RightPaw)}, front, /*bendsForward=*/false);
            Leg({own(RightThigh), own(RightShin), own(RightHock), own(RightHindPaw)}, hind, /*bendsForward=*/true);
        }
    }

    const Vec3& HipsPlace() const { return places_[Hips]; }
    // Undoes the parent's turn first. The hips are their own parent, so without the exception
    // their turn would cancel out.
    Quat Turn(DogBone bone) const {  // in its parent
        return bone == Hips ? turns_[bone] : Conjugate(turns_[dog::ParentOf(bone)]) * turns_[bone];
    }

private:
    // A bone's own turn moves its children and not its own joint. The parent must have been placed
    // before, as its turn and place are read here.
    void Place(DogBone bone, const Quat& turn) {
        const DogBone parent = dog::ParentOf(bone);
        turns_[bone] = turn;
        if (bone != Hips) places_[bone] = places_[parent] + turns_[parent] * (dog::PositionOf(bone) - dog::PositionOf(parent));
    }

    // From the joint at the trunk down to the paw. Its middle joint bends forward or backward.
    void Leg(const std::array<DogBone, 4>& bones, const DogStance::Leg& leg, bool bendsForward) {
        // Two bones are solved as a triangle from the trunk's joint to the ankle, while the
        // instep's lean is given. Turns are about x alone, so the paw's x in the stance has no
        // effect.
        const auto [upper, lower, instep, paw] = bones;
        const auto boneAfter = [](DogBone bone, DogBone next) { return dog::PositionOf(next) - dog::PositionOf(bone); };
        const auto aim = [&](DogBone bone, DogBone next, float lean) {
            // A negative angle about Right leans a bone forward, so the turn is the resting lean
            // minus the wanted one: from 12.8 to 18 it is -5.2.
            Place(bone, AngleAxis(LeanOf(boneAfter(bone, next)) - lean, Right));
        };
        const auto lengthOf = [&](DogBone bone, DogBone next) { return Length(boneAfter(bone, next) * Vec3(0, 1, 1)); };
        // Just to find where the joint is. The turn is replaced by the aim below.
        Place(upper, Identity);
        // The ankle is found backwards, from the paw up along the instep.
        const Vec3 from = places_[upper], ankle = leg.Paw - Leaning(leg.Instep) * lengthOf(instep, paw);
        const Vec3 way = (ankle - from) * Vec3(0, 1, 1);
        const float a = lengthOf(upper, lower), b = lengthOf(lower, instep);
        // Keeps the triangle possible, and so the acos within its range. With a front leg's 0.15 m
        // and 0.191 m the distance stays between about 0.042 and 0.341 m. A paw farther away is
        // not reached, and the leg points at it, almost straight.
        const float distance = std::clamp(Length(way), std::abs(a - b) + 0.001f, (a + b) * 0.998f);
        const float bend = std::acos((a * a + distance * distance - b * b) / (2 * a * distance)) * RadiansToDegrees;
        // By the law of cosines, `bend` is the angle between the upper bone and the line to the
        // ankle. Adding it puts the knee ahead of that line, and subtracting it puts the elbow
        // behind.
        const float upperLean = LeanOf(way) + (bendsForward ? bend : -bend);
        aim(upper, lower, upperLean);
        // What remains from the end of the upper bone to the ankle, with the distance as clamped
        // above.
        aim(lower, instep, LeanOf(Normalized(way) * distance - Leaning(upperLean) * a));
        aim(instep, paw, leg.Instep);
        // Seen from the dog and not from the instep, so at 0 the paw is level however the leg
        // leans.
        Place(paw, AngleAxis(leg.Toes, Right));
    }

    PerDogBone<Quat> turns_;
    PerDogBone<Vec3> places_;
};

// Strides

// When each paw lands, as a share of the stride: the hind ones, then those in front; the left one first.
struct Footfalls {
    std::array<float, 2> Hind, Front;
};

class Stride {
public:
    explicit Stride(const DogClip& clip) : act_(clip.act), speed_(clip.speed) {
        // A trot has its paws on the ground for less time as it gets faster: 0.36 of the stride at
        // 3 m/s, and never outside 0.28 to 0.5.
        duty_ = act_ == DogAct::Walk ? 0.62f : act_ == DogAct::Gallop ? 0.24f : std::clamp(0.54f - 0.06f * speed_, 0.28f, 0.5f);
    }

    // A paw stands while the dog goes on by Contact, which is the duty's share of the stride. A
    // trot at 3 m/s takes 0.4 / 0.36 / 3, about 0.37 s. The speed must not be zero.
    float Seconds() const { return Contact / duty_ / speed_; }

    DogStance At(float phase) const {
        DogStance stance;
        act_ == DogAct::Gallop ? Bound(stance, phase) : Carry(stance, phase);
        const Footfalls falls = When();
        for (const size_t side : {0, 1}) {
            // Each paw has its own clock, which is at 0 when it lands. The bones are those of the
            // right side for both, and Step mirrors the place.
            stance.Hind[side] = Step(side, phase - falls.Hind[side], RightHock, RightHindPaw, HindInstep);
            stance.Front[side] = Step(side, phase - falls.Front[side], RightWrist, RightPaw, FrontInstep);
        }
        return stance;
    }

private:
    static constexpr float Contact = 0.4f;  // metres that the dog goes on while a paw stands

    // A walk goes left hind, left front, right hind, right front. In a trot the diagonal pairs
    // land together. In a gallop both hind paws land shortly after each other, and then both front
    // ones.
    Footfalls When() const {
        if (act_ == DogAct::Walk) return {{0, 0.5f}, {0.32f, 0.82f}};
        if (act_ == DogAct::Trot) return {{0, 0.5f}, {0.5f, 0}};
        return {{0, 0.1f}, {0.42f, 0.54f}};
    }

    // Twice in a stride the trunk sinks and rises again.
    void Carry(DogStance& stance, float phase) const {
        const bool trots = act_ == DogAct::Trot;
        // `bounce` is 1 in the middle of the left hind paw's stand and again half a stride later,
        // for the right one. It is subtracted from the height, so the trunk is lowest there: 22 mm
        // down in a trot.
        const float sway = Sine(phase + duty_ / 2), bounce = Cosine(2 * (phase - duty_ / 2));
        stance.HipsPlace.y -= (trots ? 0.012f : 0.004f) * bounce + 0.01f;
        stance.Hips = {0.4f * bounce, 3 * sway, 1.5f * sway};
        stance.Spine = {0, 0, 0};
        // The chest turns against the hips, so the spine bends from side to side.
        stance.Chest = {-0.6f * bounce, -3 * sway, -1.5f * sway};
        stance.Neck = {4 + 2 * speed_ + (trots ? 1.5f : 3) * bounce, -1.5f * sway, 0};
        stance.Head = {2 + (trots ? 1 : 2) * bounce, 0, 0};
        stance.TailRoot = {8, 9 * sway, 0};
        stance.Tail = {3 * bounce, 12 * Sine(phase + duty_ / 2 - 0.12f), 0};
        stance.Ears = trots ? 8 - 8 * bounce : 2;
    }

    // The back arches while the legs gather below it, and stretches as they reach out.
    void Bound(DogStance& stance, float phase) const {
        // The arch is greatest at 0.86, after the last front paw has left at 0.54 + 0.24 = 0.78
        // and before a hind one lands at 1. It is least at 0.36, between the last hind paw's
        // leaving at 0.34 and the front's landing at 0.42.
        const float arch = Cosine(phase - 0.86f), rise = Sine(phase - 0.05f);
        stance.HipsPlace += Vec3(0, 0.012f * Cosine(phase - 0.75f) - 0.02f, 0.02f * arch);
        stance.Hips = {-13 * arch + 3 * rise, 0, 0};
        stance.Spine = {-1 * arch + 3 * rise, 0, 0};
        stance.Chest = {11 * arch + 3 * rise, 0, 0};
        stance.Neck = {18 + 6 * arch, 0, 0};
        stance.Head = {4 + 2 * arch, 0, 0};
        stance.TailRoot = {12 + 10 * arch, 0, 0};
        stance.Tail = {-10 + 8 * Cosine(phase - 0.1f), 0, 0};
        stance.Ears = 14 + 12 * Sine(phase);
    }

    // How the instep leans over a step: on the ground from 0 to 1, and in the air from 1 to 2.
    static Keyframes Course(std::initializer_list<Vec2> leans) {
        Keyframes course(Keyframes::Between::Eased, 2.0f);
        for (const Vec2& lean : leans) course.Add(lean.x, Vec4(lean.y));
        return course;
    }
    static inline const Keyframes HindInstep = Course({{0, 22}, {0.5f, 10}, {1, -28}, {1.35f, -74}, {1.7f, -20}, {1.9f, 16}});
    static inline const Keyframes FrontInstep =
        Course({{0, 8}, {0.3f, 18}, {0.75f, 14}, {1, -18}, {1.35f, -105}, {1.65f, -60}, {1.88f, 4}});

    // A phase below 0 or above 1 wraps round, so -0.2 is read as 0.8.
    DogStance::Leg Step(size_t side, float phase, DogBone instep, DogBone paw, const Keyframes& insteps) const {
        const float since = phase - std::floor(phase);
        DogStance::Leg leg = Standing(instep, paw);
        if (side == 0) leg.Paw.x = -leg.Paw.x;
        const float lift = act_ == DogAct::Walk ? 0.05f : 0.05f + 0.012f * speed_;
        if (since < duty_) {
            // For the last 28% of its stand the paw rolls onto its toes. Halfway through that, at
            // a share of 0.86, it is up by 3.5 mm and tipped by 8.75 degrees.
            const float share = since / duty_, rolling = std::max(share - 0.72f, 0.0f) / 0.28f;
            // From 0.2 m ahead of its resting place to 0.2 m behind. This runs evenly and matches
            // the motion's travel, so the paw does not slide on the ground.
            leg.Paw.z += Contact * (0.5f - share);
            leg.Paw.y += 0.014f * rolling * rolling;
            leg.Toes = 35 * rolling * rolling;
            leg.Instep = insteps.At(share).x;
        } else {
            // `ground` is how far a standing paw would go back in the time that this one is in the
            // air; at a gallop it is -1.27 m. Parts of it are the slopes at both ends, so the paw
            // still trails on leaving and already moves back on landing.
            const float share = (since - duty_) / (1 - duty_), ground = -Contact * (1 - duty_) / duty_;
            leg.Paw.z += Hermite(-Contact / 2, ground * 0.5f, Contact / 2, ground * 0.4f, share);
            // Starts with the 14 mm and 35 degrees that the roll ended with, and comes down to
            // none, so nothing jumps between ground and air. The power moves the highest point
            // forward, to a share of about 0.42.
            leg.Paw.y += 0.014f * (1 - share) + lift * std::sin(Pi * std::pow(share, 0.8f));
            leg.Toes = 35 + 60 * std::sin(Pi * share) - 35 * share;
            leg.Instep = insteps.At(1 + share).x;
        }
        return leg;
    }

    DogAct act_;
    float speed_;
    float duty_;  // the share of a stride that a paw is on the ground
};

// Rests

constexpr float SecondsOfRest = 8;

// It breathes, looks about and wags in bouts.
void Idle(DogStance& stance, float time) {
    const Keyframes look = [] {
        Keyframes turns(Keyframes::Between::Eased, SecondsOfRest);
        for (const auto& [at, turn] : {std::pair(0.0f, Vec3(0, 0, 0)),
                                       {1.4f, {-4, 0, 0}},
                                       {1.9f, {-2, 28, 4}},
                                       {3.2f, {0, 25, 2}},
                                       {3.8f, {-3, -4, 0}},
                                       {5.2f, {-5, -2, 9}},
                                       {6.2f, {-5, -2, 8}},
                                       {6.7f, {2, -20, 0}}})
            turns.Add(at, Vec4(turn, 0));
        return turns;
    }();
    const Vec3 way(look.At(time));
    // In the 8 seconds there are 12 whole breaths, 20 whole wags and one bout, so the end meets
    // the start. Other numbers here must be whole too, or the loop jumps.
    const float breath = Sine(time * 12 / SecondsOfRest),
                bout = std::clamp(1.6f * Sine(time / SecondsOfRest + 0.1f), 0.15f, 1.0f);
    stance.Chest.x += 0.5f * breath;
    // Neck and head are both seen from the dog, so at 28 degrees the neck turns 14 and the head's
    // joint adds the other 14.
    stance.Neck += Vec3(way.x, way.y * 0.5f, 0);
    stance.Head += way;
    stance.TailRoot += Vec3(0, 16 * bout * Sine(time * 20 / SecondsOfRest), 0);
    stance.Tail += Vec3(0, 18 * bout * Sine(time * 20 / SecondsOfRest - 0.15f), 0);
}

DogStance Stand() {
    DogStance stance;
    for (const size_t side : {0, 1}) {
        stance.Front[side] = Standing(RightWrist, RightPaw);
        stance.Hind[side] = Standing(RightHock, RightHindPaw);
        // Nobody stands quite square.
        stance.Front[side].Paw.z += side == 0 ? 0.02f : -0.015f;
        stance.Hind[side].Paw.z += side == 0 ? -0.03f : 0.02f;
    }
    stance.Neck.x = 8;
    return stance;
}

DogStance Sit() {
    DogStance stance = Stand();
    // The hips drop from 0.475 to 0.19 m. The head keeps its turn of 0, and so stays level though
    // the trunk rears up.
    stance.HipsPlace = {0, 0.19f, -0.17f};
    stance.Hips = {-58, 0, 0};
    stance.Spine = {-50, 0, 0};
    stance.Chest = {-34, 0, 0};
    stance.Neck = {-8, 0, 0};
    stance.TailRoot = {46, 0, 0};
    for (const size_t side : {0, 1}) {
        stance.Front[side].Paw.z = 0.1f;
        stance.Hind[side].Paw.z = 0.03f;
        // Close to lying flat, which is 90: the hock comes about 14 cm behind the paw and 5 cm
        // above the ground.
        stance.Hind[side].Instep = 82;
    }
    return stance;
}

}  // namespace

Motion DogClip::Make() const {
    const bool rests = act == DogAct::Stand || act == DogAct::Sit;
    const Stride stride(*this);
    Motion motion{.Seconds = rests ? SecondsOfRest : stride.Seconds(), .Loops = true, .Travel = rests ? Zero : Forward * speed};
    for (size_t i = 0; i < DogBoneCount; ++i)
        motion.Tracks.push_back({std::string(dog::NameOf(static_cast<DogBone>(i))), Channel::Turn});
    // The values appended below carry no name, so each frame must follow the order of the tracks:
    // the turns by the enum, then the place of the hips.
    motion.Tracks.push_back({std::string(dog::NameOf(Hips)), Channel::Place});
    // Both ends are included. The last frame is at a share of 1, where the wrapped phases are back
    // at the first pose.
    for (int step = 0; step <= motion.Steps(); ++step) {
        const float share = static_cast<float>(step) / static_cast<float>(motion.Steps());
        DogStance stance = act == DogAct::Sit ? Sit() : rests ? Stand() : stride.At(share);
        if (rests) Idle(stance, share * SecondsOfRest);
        const DogPose pose(stance);
        for (size_t i = 0; i < DogBoneCount; ++i) motion.Append(ValueOf(pose.Turn(static_cast<DogBone>(i))));
        motion.Append(Vec4(pose.HipsPlace(), 0));
    }
    return motion;
}

}  // namespace engine
