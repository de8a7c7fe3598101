/*
 * Queues portraits of objects for each stage and turns one into a mesh list. Order stores a copy,
 * and TakeOrders hands over all that can still be drawn and empties the queue. Fill then gathers
 * the renderers of the object and its active children, fits a camera without perspective around
 * their vertices, and adds them to the list.
 */
#include "engine/render/Portrait.h"

#include "engine/render/MeshRenderer.h"
#include "engine/render/Skinning.h"
#include "engine/render/meshes/Libraries.h"

namespace engine {

namespace {

PerStage<std::vector<Portrait>> orders;

bool IsVoid(const Portrait& portrait) { return !portrait.Of || !portrait.Into || portrait.Into->IsEmpty(); }

struct Sitters {
    std::vector<const MeshRenderer*> Things;
    std::vector<const SkinnedRenderer*> People;
};

// Keeps what has a mesh, and for people also all bones, because Framing uses the meshes without
// asking again. The object itself may be inactive; an inactive child is skipped with everything
// below it.
void CollectRenderers(const SceneObject& object, Sitters& found) {
    for (const MeshRenderer* renderer : object.GetAll<MeshRenderer>()) {
        if (renderer->Enabled() && Meshes::Find(renderer->SharedMesh())) found.Things.push_back(renderer);
    }
    for (const SkinnedRenderer* renderer : object.GetAll<SkinnedRenderer>()) {
        if (renderer->Enabled() && !renderer->PosedBones().empty()) found.People.push_back(renderer);
    }
    for (const SceneObject* child : object.Children()) {
        if (child->IsActive()) CollectRenderers(*child, found);
    }
}

// Without perspective, and so near that the vertices just fit.
Camera Framing(const Sitters& sitters, const Quat& rotation, float aspect) {
    constexpr float Margin = 1.08f, Distance = 20;
    Vec3 low(INFINITY), high(-INFINITY);
    // Bounds are taken along the camera's axes, so they fit the picture whichever way it is
    // turned.
    const auto cover = [&, seen = Conjugate(rotation)](const Vec3& point) {
        low = glm::min(low, seen * point);
        high = glm::max(high, seen * point);
    };
    for (const MeshRenderer* thing : sitters.Things) {
        const Placement place = Placement::Of(thing->Owner());
        for (const MeshVertex& vertex : Meshes::Find(thing->SharedMesh())->Shape.Vertices)
            cover(place.ToWorld(vertex.Position));
    }
    for (const SkinnedRenderer* person : sitters.People) {
        const Mesh& mesh = Meshes::Find(MeshNamed(person->mesh))->Shape;
        for (const SkinnedVertex& vertex : Skin(mesh, person->PosedBones())) cover(vertex.Position);
    }
    // Without any vertex, low is still above high, and there is nothing to frame.
    if (!(low.x <= high.x)) return {};
    const Vec3 middle = (low + high) / 2.0f, size = high - low;
    // The camera stands 20 before the nearest vertex, and Far reaches 20 beyond the farthest. The
    // larger of height and width / aspect decides the size: 2 by 2 at aspect 0.5 gives 4 / 2 *
    // 1.08 = 2.16. The floor of 0.001 keeps it above zero for a single point.
    return {.Position = rotation * Vec3(middle.x, middle.y, low.z - Distance),
            .Rotation = rotation,
            .Aspect = aspect,
            .Far = 2 * Distance + size.z,
            .OrthographicSize = std::max({size.y, size.x / aspect, 0.001f}) / 2 * Margin};
}

}  // namespace

void Portrait::Order() const {
    // A texture has one order at a time, the latest.
    std::erase_if(*orders, [this](const Portrait& older) { return IsVoid(older) || older.Into == Into; });
    orders->push_back(*this);
}

std::vector<Portrait> Portrait::TakeOrders() {
    // The object or texture may have gone since it was ordered.
    std::erase_if(*orders, IsVoid);
    return std::exchange(*orders, {});
}

// Of and Into must be set, and Into must have pixels, as they do in what TakeOrders returns.
void Portrait::Fill(MeshList& list) const {
    Sitters sitters;
    CollectRenderers(*Of, sitters);
    const Vec2 pixels(Into->Size());
    const Quat own = Of->Rotation();  // the camera goes round with the object
    list.Begin({.Eyes = Framing(sitters, own * FromEuler({Down, Turn, 0}), pixels.x / pixels.y),
                .Background = Color{0, 0, 0, 0},
                .ShadowPixels = 0,
                .Light = {.ToSun = own * AngleAxis(Turn, Up) * Daylight().ToSun}});  // over the viewer's left shoulder
    for (const MeshRenderer* thing : sitters.Things) thing->DraftFor(list).AddAt(Placement::Of(thing->Owner()));
    for (const SkinnedRenderer* person : sitters.People) person->AddTo(list);
    list.Finish();
}

}  // namespace engine
