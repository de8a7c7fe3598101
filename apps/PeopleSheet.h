#pragma once

#include "engine/people/Person.h"
#include "engine/render/MeshRenderer.h"
#include "engine/render/Picture.h"
#include "engine/render/SceneCamera.h"
#include "engine/scene/Stage.h"
#include "engine/window/Renderer.h"

namespace engine {

MeshRenderer& PutMesh(const char* mesh, const Color& tint, const Vec3& position, const Vec3& scale,
                      SceneObject* parent = nullptr);

// Rows of people on a pale floor, each drawn by itself without perspective, one below the other.
class PeopleSheet {
public:
    PeopleSheet(Renderer& renderer, Int2 rowSize, float lowest, float highest);

    engine::Stage& Stage() { return stage_; }
    Vec3 Place(size_t column, size_t columns) const;
    void FinishRow();  // and everybody leaves
    Picture Whole() const;

private:
    engine::Stage stage_;
    SceneCamera& camera_ = stage_.Create("Camera").Add<SceneCamera>();
    Renderer& renderer_;
    Int2 rowSize_;
    std::vector<uint32_t> pixels_;
};

}  // namespace engine
