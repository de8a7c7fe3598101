/*
 * Builds templates in a stage and saves them, and settings, below Generated/. A caller starts a
 * root, hangs children and colliders on it, and ends with Save, which destroys the root and loads
 * the stored template back, so only the returned reference stays usable. Rails, water and ground
 * collect their boxes on one child per name. A failed save leaves isGood_ false from then on, so
 * one check at the end is enough.
 */
#include "game/generator/content/TemplateWriter.h"

#include "engine/navigation/NavMeshSurface.h"
#include "engine/physics/Colliders.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Layers.h"
#include "game/generator/CityEdge.h"
#include "game/generator/Hedge.h"

#include <fmt/core.h>

namespace game {

SceneObject& TemplateWriter::Child(SceneObject& parent, const std::string& name, const Vec3& position, float yaw) {
    SceneObject& child = stage_.Create(name, &parent);
    child.SetLocalPosition(position);
    child.SetLocalRotation(AngleAxis(yaw, Up));
    return child;
}

SceneObject& TemplateWriter::Show(SceneObject& parent, const char* mesh, const Vec3& position, float yaw) {
    SceneObject& child = Child(parent, mesh, position, yaw);
    child.Add<MeshRenderer>().mesh = mesh;
    return child;
}

// The layer is set only when the part is made; a later call with the same name gets that part,
// whatever layer it passes.
SceneObject& TemplateWriter::PartOn(SceneObject& root, const char* name, const char* layer) {
    if (SceneObject* part = root.FindChild(name)) return *part;
    SceneObject& part = Child(root, name);
    part.SetLayer(Layers::IndexOf(layer));
    return part;
}

// The corners may come in either order, since the size is made positive, but bottom must lie below
// top.
static BoxCollider& AddBox(SceneObject& part, Vec2 least, Vec2 most, float bottom, float top) {
    const Vec2 middle = (least + most) / 2.0f, size = glm::abs(most - least);
    BoxCollider& box = part.Add<BoxCollider>();
    box.SetCenter({middle.x, (bottom + top) / 2, middle.y});
    box.SetSize({size.x, top - bottom, size.y});
    return box;
}

void TemplateWriter::AddRail(SceneObject& root, Vec2 from, Vec2 to, float height) {
    constexpr float Unclimbable = 6, Half = CityEdge::WallThickness / 2;
    // Widened by half the wall on every side, so a line along an axis gets its thickness. A
    // slanted line would fill the whole rectangle around it.
    const Vec2 least = glm::min(from, to) - Half, most = glm::max(from, to) + Half;
    if (height > 0) AddBox(PartOn(root, "Rails", "Post"), least, most, 0, height);
    else AddBox(PartOn(root, "Barriers", "Barrier"), least, most, 0, Unclimbable);
}

void TemplateWriter::AddWater(SceneObject& root, Vec2 least, Vec2 most) {
    constexpr float Depth = 1, Above = 1;  // metres: who lies on his side is in it, too
    SceneObject& water = PartOn(root, "Water", "Unaimed");
    water.SetTag("Water");
    AddBox(water, least, most, -Depth, Above).SetTrigger(true);
}

void TemplateWriter::AddHedge(SceneObject& root, Vec2 middle, Vec2 size) {
    constexpr float Height = 1.1f;
    SceneObject& hedge = Show(root, "Hedge", {middle.x, 0, middle.y});
    hedge.SetLocalScale({size.x, Height, size.y});
    // Measured before the scale: 0.5 of a hedge 1.1 m high is 0.55 m.
    hedge.Add<BoxCollider>().SetCenter(Up / 2.0f);
    hedge.Add<Hedge>();
}

void TemplateWriter::AddGround(SceneObject& root, NavArea area, Vec2 least, Vec2 most) {
    constexpr float Depth = 0.5f, Top = -0.01f;
    const bool isStreet = area == NavArea::Road;
    const char* const name = isStreet ? "Streets" : "Pavements";
    SceneObject& ground = PartOn(root, name, "Ground");
    // No modifier means that the part was just made; later rectangles add only their box.
    if (!ground.Get<NavMeshModifier>()) {
        ground.Add<NavMeshModifier>().area = area;
        if (!isStreet) ground.SetTag("Block");
    }
    AddBox(ground, least, most, Top - Depth, Top);
}

Ref<SceneObject> TemplateWriter::Save(SceneObject& root, const char* folder) {
    const std::string path = fmt::format("Generated/{}{}", folder, root.Name());
    isGood_ &= Assets::SaveTemplate(root, path);
    DestroyNow(&root);
    return Assets::LoadTemplate(path);
}

void TemplateWriter::SaveAsset(SettingsAsset& asset, const char* folder) {
    isGood_ &= Assets::Save(asset, fmt::format("Generated/{}{}", folder, asset.Name()));
}

}  // namespace game
