/*
 * Knows the extent of a piece of ground, marks it for its owner and tells players whether they are
 * on one. The extent is that of the box collider on the same object. A player's inPropertyArea is
 * set when he enters, worked out from the other grounds when he leaves, and cleared in OnFrame
 * when visitors_ reports his collider as gone.
 */
#include "game/property/PropertyArea.h"

#include "engine/net/NetworkPlace.h"
#include "engine/physics/Colliders.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/ui/KeyWords.h"
#include "game/screens/WorldLabel.h"
#include "game/world/Situation.h"

namespace game {

COMPONENT(PropertyArea) {
    field("sign", &PropertyArea::sign);
    field("border", &PropertyArea::border);
}

std::vector<PropertyArea*> PropertyArea::properties(const NetworkPlace& place) { return place.FindAll<PropertyArea>(); }

SolidBounds PropertyArea::Bounds() const {
    const BoxCollider* box = Owner().Get<BoxCollider>();
    return box ? box->Bounds() : SolidBounds{Owner().Position(), Owner().Position()};
}

bool PropertyArea::Touches(const SolidBounds& bounds) const {
    const BoxCollider* box = Owner().Get<BoxCollider>();
    return box && box->Bounds().Touches(bounds);
}

// Tests a cube of 10 cm around the point, so a point 3 cm outside the border still counts as
// within.
bool PropertyArea::Contains(const Vec3& point) const {
    constexpr Vec3 HalfPoint{0.05f, 0.05f, 0.05f};
    return Touches({point - HalfPoint, point + HalfPoint});
}

float PropertyArea::DistanceTo(const Vec3& point) const {
    const BoxCollider* box = Owner().Get<BoxCollider>();
    // Heights are left out: what lies straight above the ground is no distance away.
    return box ? Length(Flat(box->NearestPoint(point) - point)) : Length(Flat(Owner().Position() - point));
}

void PropertyArea::ShowAsOwn() {
    // The text of the sign names the same colour again, so change both together.
    constexpr Color Own = Rgb(0xF2A93B);
    if (sign) {
        ui::KeyWords::Set(*sign->label, "Your ground\n<color=#F2A93B>{X}</color> to build");
        sign->Owner().SetActive(true);
    }
    if (!border) return;
    for (MeshRenderer* part : border->GetAllInChildren<MeshRenderer>()) part->tint = Own;
}

// Otherwise they would hang before the walls of his house.
void PropertyArea::ShowWords(bool areShown) const {
    if (sign) sign->label->Owner().Parent()->SetActive(areShown);
}

namespace {

Situation* PlayerOf(const Collider& collider) {
    return collider.Owner().Tag() == "Player" ? collider.Owner().Get<Situation>() : nullptr;
}

}  // namespace

void PropertyArea::OnTriggerEnter(Collider& other) {
    Situation* player = PlayerOf(other);
    if (!player) return;
    visitors_.Enter(other);
    player->inPropertyArea = true;
}

// The gap between two areas can be narrower than a player, who then enters the next one before he leaves this.
void PropertyArea::OnTriggerExit(Collider& other) {
    Situation* player = PlayerOf(other);
    const NetworkPlace* place = NetworkPlace::Of(Owner());
    if (!player || !place) return;
    visitors_.Leave(other);
    // This area is skipped because the collider may still touch it while leaving. If he already
    // stands on the next one, the flag stays true.
    player->inPropertyArea = std::ranges::any_of(
        properties(*place), [&](const PropertyArea* area) { return area != this && area->Touches(other.Bounds()); });
}

void PropertyArea::OnFrame() {
    // Only colliders of players are entered in visitors_, hence no test for null.
    for (const Collider* gone : visitors_.TakeGone()) PlayerOf(*gone)->inPropertyArea = false;
}

}  // namespace game
