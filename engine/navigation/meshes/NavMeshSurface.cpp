/*
 * Gathers the colliders below an object into a NavSource and has a NavMesh built from it, at once
 * through Build or some tiles per frame through OnLateFrame. BeginBuild collects the shapes,
 * SetSource replaces the mesh with an empty one, and Cover tells it which bounds to fill, so Cover
 * needs a SetSource before it. A refused Cover sets wasRefused_, which keeps isBuilt_ false until
 * the next SetSource.
 */
#include "engine/navigation/NavMeshSurface.h"

#include "engine/base/Log.h"
#include "engine/navigation/NavMeshAgent.h"
#include "engine/navigation/NavObstacle.h"
#include "engine/physics/Colliders.h"
#include "engine/physics/WalkingCapsule.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/SceneObject.h"

namespace engine {

COMPONENT(NavMeshSurface) {
    using T = NavMeshSettings;
    field("agentType", &T::AgentType);
    field("radius", &T::Radius).Range(0.1, 5).Unit("m").Help("Distance from walls and holes; half of it is the mesh's grain");
    field("height", &T::Height).Range(0.2, 10).Unit("m");
    field("stepHeight", &T::StepHeight).Range(0.05, 2).Unit("m");
    field("maxSlope", &T::MaxSlope).Range(1, 60).Unit("degrees");
    field("tileSize", &T::TileSize).Range(4, 250).Unit("m").Help("Small tiles suit many holes, large ones a large world");
    field("layers", Named<Layers::Names>(&NavMeshSurface::layers)).Help("Those that count");
    field("planeMargin", &NavMeshSurface::planeMargin).Range(0, 1000).Unit("m").Help("Of endless ground, around all else");
    field("buildOnStart", &NavMeshSurface::buildOnStart);
    field("tilesPerFrame", &NavMeshSurface::tilesPerFrame).Range(1, NavMesh::MostTiles);
    field.Order(10);  // after the obstacles of the same frame
}
COMPONENT(NavMeshModifier) {
    field("area", &NavMeshModifier::area).ShowIf("!ignore");
    field("ignore", &NavMeshModifier::ignore).Help("The mesh is built as if the colliders were not there");
}

namespace {

// A mesh built around something that moves would keep the gap where it once stood, so these
// colliders are left out.
bool Moves(const Collider& collider) {
    const SceneObject& object = collider.Owner();
    return collider.AttachedBody() || object.GetInParents<WalkingCapsule>() || object.GetInParents<NavMeshAgent>() ||
           object.GetInParents<NavMeshObstacle>();
}

NavSource CollidersBelow(const SceneObject& root, uint32_t layers) {
    NavSource source;
    for (const Collider* collider : root.GetAllInChildren<Collider>()) {
        const SceneObject& object = collider->Owner();
        const auto* modifier = object.GetInParents<NavMeshModifier>();
        // The shift binds before the &: with layers 0b101, layer 2 leaves bit 1 and counts, layer
        // 1 leaves 0 and is skipped.
        if (!collider->Enabled() || collider->IsTrigger() || !(layers >> object.Layer() & 1) || Moves(*collider) ||
            (modifier && modifier->ignore))
            continue;
        source.Shapes.push_back(
            {collider->Shape(), {object.Position(), object.Rotation()}, modifier ? modifier->area : NavArea::Walkable});
    }
    return source;
}

}  // namespace

void NavMeshSurface::BeginBuild() {
    NavSource source = CollidersBelow(Owner(), layers);
    if (source.Shapes.empty()) Log::Warning("{}: the navigation mesh is empty. Put colliders below its surface.", Name());
    // A plane has no edge of its own, so the margin decides how much of it is covered: other
    // colliders from 0 to 40 m and a planeMargin of 50 give -50 to 90.
    const bool isEndless = std::ranges::any_of(
        source.Shapes, [](const NavSource::Shape& shape) { return shape.Form.What() == PhysicsShape::Kind::Plane; });
    const float margin = isEndless ? planeMargin : 0;
    // Taken before SetSource moves the source away. Without any bounds, the owner's position
    // stands in for them.
    const SolidBounds bounds = source.Bounds().value_or(SolidBounds{Owner().Position(), Owner().Position()});
    SetSource(std::move(source));
    Cover({bounds.Min - margin, bounds.Max + margin});
}

void NavMeshSurface::Build() {
    BeginBuild();
    if (!mesh_) return;
    mesh_->Build();
    // A refused Cover leaves the mesh unfinished in name, even after the call to build it.
    isBuilt_ = !wasRefused_;
}

void NavMeshSurface::SetSource(NavSource source) {
    // The surface itself is passed as the settings. SetOn follows because a mesh may be made while
    // the component is disabled.
    mesh_ = std::make_unique<NavMesh>(std::move(source), *this, &Owner());
    mesh_->SetOn(IsActiveAndEnabled());
    isBuilt_ = wasRefused_ = false;
}

void NavMeshSurface::Cover(const SolidBounds& bounds) {
    // The exchange lets the first refusal through to the log; later ones stay silent until
    // SetSource resets the flag.
    if (mesh_->Cover(bounds) || std::exchange(wasRefused_, true)) return;
    Log::Error("{}: a navigation mesh of {:.0f} x {:.0f} m takes more than {} tiles. Give it a larger tileSize.", Name(),
               bounds.Max.x - bounds.Min.x, bounds.Max.z - bounds.Min.z, NavMesh::MostTiles);
}

void NavMeshSurface::OnEnable() {
    if (mesh_) mesh_->SetOn(true);
}

void NavMeshSurface::OnDisable() {
    if (mesh_) mesh_->SetOn(false);
}

void NavMeshSurface::OnStart() {
    // A mesh that was given a source before the start is kept.
    if (buildOnStart && !mesh_) BeginBuild();
}

void NavMeshSurface::OnLateFrame() {
    if (!mesh_) return;
    mesh_->Build(tilesPerFrame);
    // Once true it stays so when tiles fall due again later, until SetSource clears it.
    isBuilt_ |= mesh_->DueTiles() == 0 && !wasRefused_;
}

}  // namespace engine
