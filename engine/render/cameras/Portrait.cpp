#include "engine/render/Portrait.h"

#include "engine/render/MeshRenderer.h"
#include "engine/render/meshes/Libraries.h"

namespace engine {

namespace {

PerStage<std::vector<Portrait>> orders;

bool IsVoid(const Portrait& portrait) { return !portrait.Of || !portrait.Into || portrait.Into->IsEmpty(); }

void CollectRenderers(const SceneObject& object, std::vector<const MeshRenderer*>& found) {
    for (const MeshRenderer* renderer : object.GetAll<MeshRenderer>()) {
        if (renderer->Enabled() && Meshes::Find(renderer->SharedMesh())) found.push_back(renderer);
    }
    for (const SceneObject* child : object.Children()) {
        if (child->IsActive()) CollectRenderers(*child, found);
    }
}

// The object keeps its own scale, but neither its place nor its turn.
Placement PlaceIn(const SceneObject& root, const MeshRenderer& renderer) {
    return Placement::Of(Zero, Identity, root.LocalScale()).ToWorld(Placement::Of(renderer.Owner(), &root));
}

// Without perspective, and so near that the vertices just fit.
Camera Framing(const SceneObject& root, std::span<const MeshRenderer* const> renderers, const Quat& rotation, float aspect) {
    constexpr float Margin = 1.08f, Distance = 20;
    Vec3 low(INFINITY), high(-INFINITY);
    for (const MeshRenderer* renderer : renderers) {
        const Placement seen = Placement::Of(Zero, Conjugate(rotation)).ToWorld(PlaceIn(root, *renderer));
        for (const MeshVertex& vertex : Meshes::Find(renderer->SharedMesh())->Shape.Vertices) {
            low = glm::min(low, seen.ToWorld(vertex.Position));
            high = glm::max(high, seen.ToWorld(vertex.Position));
        }
    }
    if (!(low.x <= high.x)) return {};
    const Vec3 middle = (low + high) / 2.0f, size = high - low;
    return {.Position = rotation * Vec3(middle.x, middle.y, low.z - Distance),
            .Rotation = rotation,
            .Aspect = aspect,
            .Far = 2 * Distance + size.z,
            .OrthographicSize = std::max({size.y, size.x / aspect, 0.001f}) / 2 * Margin};
}

}  // namespace

void Portrait::Order() const {
    std::erase_if(*orders, [this](const Portrait& older) { return IsVoid(older) || older.Into == Into; });
    orders->push_back(*this);
}

std::vector<Portrait> Portrait::TakeOrders() {
    std::erase_if(*orders, IsVoid);
    return std::exchange(*orders, {});
}

void Portrait::Fill(MeshList& list) const {
    std::vector<const MeshRenderer*> renderers;
    CollectRenderers(*Of, renderers);
    const Vec2 pixels(Into->Size());
    const Quat rotation = FromEuler({Down, Turn, 0});
    list.Begin({.Eyes = Framing(*Of, renderers, rotation, pixels.x / pixels.y),
                .Background = Color{0, 0, 0, 0},
                .ShadowPixels = 0,
                .Light = {.ToSun = AngleAxis(Turn, Up) * Daylight().ToSun}});  // over the viewer's left shoulder
    for (const MeshRenderer* renderer : renderers) renderer->DraftFor(list).AddAt(PlaceIn(*Of, *renderer));
    list.Finish();
}

}  // namespace engine
