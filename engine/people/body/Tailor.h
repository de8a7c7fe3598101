#pragma once

#include "engine/people/PersonLook.h"
#include "engine/people/body/Hull.h"

// A person is one hull: the trunk, from whose openings the limbs and the head grow, and what is worn on top. All measures are
// metres on the skeleton while its limbs hang straight.
namespace engine::body {

constexpr float Crown = 1.742f;  // the height of the skull's top

// A level cut through a part of the body: how far it reaches from its axis to the side, the front and the back.
struct Section {
    float Y, Side, Front, Back;
    bool IsNearOnly = false;  // the crowd does without this ring
};
Section SectionAt(std::span<const Section> upwards, float y);

// What is outermost, from a height up to the next layer.
struct Layer {
    float From;
    Paint Painted;
    float Ease = 0;     // it stands off the skin by this
    float Hanging = 0;  // and is no narrower than this, as a trouser leg at the ankle
};

// A ring of a clothed part, and the paint above it.
struct Station {
    Section Cut;
    Paint Painted;
};

// A joint of a chain of bones. Within `Blend` of its height, points follow both.
struct ChainJoint {
    Bone Lower, Upper;
    float Y, Blend;
};
Binding BindingAt(std::span<const ChainJoint> upwards, float y);

// A point on a cut, from its axis; 0 degrees is the front and 90 the right. Above a fullness of 2, an ellipse becomes boxy.
Vec3 OnCut(const Section& cut, float degrees, float fullness = 2);

// What all parts of one person are made with.
struct Tailor {
    Tailor(const PersonLook& look, bool isNear);

    // The rings of a part, with one more where a layer ends; from near that one is a step.
    std::vector<Station> Dress(std::span<const Section> upwards, std::span<const Layer> layers) const;
    // A convex outline of x and y, counter-clockwise, laid on the front of the hull.
    void Patch(std::initializer_list<Vec2> outline, const Paint& paint, float lift);
    // A band along a line that runs upwards, on the front or the back. Returns its two last points, if it met the hull.
    Ring Strap(Vec2 from, Vec2 to, float width, const Paint& paint, bool onBack = false);
    // A closed, rounded shape of its own, about an upright axis through x and z.
    void Lump(std::span<const Section> upwards, Vec2 axis, const Binding& bound, const Paint& paint, float fullness = 2);

    bool HasRibbing() const;  // darker bands at the hem and the cuffs

    // The angle of a point in a ring that has `half` on its right side and their mirror images on the left.
    static float AngleIn(std::span<const float> half, size_t column);
    size_t Mirror(BodySide side, size_t column) const { return side == BodySide::Right ? column : Columns() - 1 - column; }
    size_t Columns() const { return Angles.size() * 2; }
    std::array<size_t, 6> FarColumns() const {
        const size_t back = Angles.size() - 1, last = Columns() - 1;
        return {SideColumn - 1, SideColumn + 1, back, last - SideColumn - 1, last - SideColumn + 1, last};
    }

    const PersonLook& Look;
    const bool IsNear;
    const std::span<const float> Angles;  // of the trunk and the head
    const size_t SideColumn;              // the one at 90 degrees
    const float Heavy;                    // 0 for an average build, 1 for the heaviest, below 0 for the slim
    const float Stoop;                    // how far the head is carried forward
    const Paint Skin, Hair, Top, Legs, Hat;
    body::Hull Hull;
};

// Where the other parts join the trunk. The rings of a side are as its mirrored hull sees them.
struct Trunk {
    Ring Neck, Waist;                        // the waist is where the top begins
    std::array<Ring, 2> Armholes, LegHoles;  // by side; there are no leg holes in a skirt
};

bool HasSkirt(const PersonLook& look);  // or a coat's tails
float EaseOfTop(const PersonLook& look);
float HalfWidthOfVee(float from, float y);  // of a top that opens from a height up to the neck

Trunk AddTrunk(Tailor& tailor);
void AddTrimmings(Tailor& tailor);  // collar, tie, pockets, bag: before the arms are in the way
void AddArm(Tailor& tailor, const Ring& armhole);
void AddLeg(Tailor& tailor, const Ring& hole);
void AddHead(Tailor& tailor, const Ring& neck);

// On the skull, or so far off it.
Vec3 OnSkull(const Tailor& tailor, float degrees, float y, float ease = 0);
float HairlineAt(const PersonLook& look, float degrees);
void AddHair(Tailor& tailor);
void AddHeadwear(Tailor& tailor);

}  // namespace engine::body
