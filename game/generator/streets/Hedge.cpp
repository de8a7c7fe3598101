/*
 * Flattens hedges piece by piece and lets them grow back. Flatten() finds the hedges in a box, has
 * Split() cut up those still whole, and presses down the pieces that the box touches. Split() puts
 * child pieces in place of the hedge and starts GrowUnseen(), which brings the whole back once
 * nobody sees it or stands in it. They share pieces_, which is empty just while the hedge is
 * whole.
 */
#include "game/generator/Hedge.h"

#include "engine/physics/Colliders.h"
#include "engine/physics/Queries.h"
#include "engine/render/MeshRenderer.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/Stage.h"
#include "game/generator/Audience.h"

namespace game {

COMPONENT(Hedge) {}

void Hedge::OnCreate() {
    if (Collider* collider = Owner().Get<Collider>()) collider->LetPass(Layers::MaskOf("Car"));
}

// Asks twice, because the pieces of a whole hedge exist only after Split(). A hedge already in
// pieces is not split again, so its time to grow back still counts from the first split.
std::vector<Vec3> Hedge::Flatten(const QueryBox& swept, const SceneObject& worldOf) {
    constexpr float Flat = 0.2f, Spread = 1.5f;  // shares of its height and width
    const auto touched = [&] {
        return OverlapBox(swept, {.Layers = Layers::MaskOf("Default"), .Triggers = false, .WorldOf = &worldOf});
    };
    bool isNear = false;
    for (const Collider* each : touched()) {
        Hedge* hedge = each->Owner().GetInParents<Hedge>();
        isNear |= hedge != nullptr;
        if (hedge && hedge->pieces_.empty()) hedge->Split();
    }
    std::vector<Vec3> middles;
    if (!isNear) return middles;
    for (Collider* each : touched()) {
        SceneObject& piece = each->Owner();
        if (!piece.GetInParents<Hedge>()) continue;
        middles.push_back(piece.Position() + Up * 0.5f);
        // Without its collider a flat piece is not found by a later call, so its middle is
        // returned once.
        each->SetEnabled(false);
        const Vec3 size = piece.LocalScale();
        // The smaller share lies along the hedge: (0.25, 1, 1) becomes (0.25, 0.2, 1.5), as long
        // as before but low and wide.
        piece.SetLocalScale(size.x < size.z ? Vec3(size.x, Flat, Spread) : Vec3(Spread, Flat, size.z));
    }
    return middles;
}

void Hedge::Split() {
    constexpr float Piece = 1.5f;  // metres
    const Vec3 size = Owner().LocalScale();
    // A hedge of 6 m gets 4 pieces with a share of 0.25 each, the first centred at -0.375. One of
    // 0.5 m rounds to 0 and still gets one piece.
    const int axis = size.x > size.z ? 0 : 2, count = std::max(1, static_cast<int>(std::lround(size[axis] / Piece)));
    const MeshRenderer* whole = Owner().Get<MeshRenderer>();
    for (int i = 0; i < count; ++i) {
        SceneObject& piece = GetStage().Create("Piece", &Owner());
        Vec3 place = Zero, share(1);
        place[axis] = (static_cast<float>(i) + 0.5f) / static_cast<float>(count) - 0.5f;
        share[axis] = 1 / static_cast<float>(count);
        piece.SetLocalPosition(place);
        piece.SetLocalScale(share);
        piece.Add<MeshRenderer>().mesh = whole->mesh;
        BoxCollider& box = piece.Add<BoxCollider>();
        box.SetCenter(Up / 2.0f);
        box.LetPass(Layers::MaskOf("Car"));
        pieces_.push_back(piece);
    }
    Owner().Get<MeshRenderer>()->SetEnabled(false);
    Owner().Get<Collider>()->SetEnabled(false);
    StartRoutine(GrowUnseen());
}

// Nobody may find himself inside it.
bool Hedge::IsInUse() const {
    const MeshBounds bounds = Owner().Get<MeshRenderer>()->Bounds();
    return IsSeen(GetStage(), bounds.Center, bounds.Radius) ||
           !OverlapBox({bounds.Center, bounds.Size * 0.5f},
                       {.Layers = Layers::MaskOf({"Player", "Character", "Car"}), .WorldOf = &Owner()})
                .empty();
}

Routine Hedge::GrowUnseen() {
    constexpr float Rest = 60, Pause = 2;  // s
    co_await Seconds(Rest);
    while (IsInUse()) co_await Seconds(Pause);
    for (const Ref<SceneObject>& piece : pieces_) Destroy(piece.Get());
    // Once the list is empty, Flatten() can split the hedge again.
    pieces_.clear();
    Owner().Get<MeshRenderer>()->SetEnabled(true);
    Owner().Get<Collider>()->SetEnabled(true);
}

}  // namespace game
