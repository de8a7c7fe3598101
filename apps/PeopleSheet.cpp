/*
 * Draws people in rows and stacks the rows into one picture. Callers place figures by column, call
 * FinishRow, which draws the stage and removes the people, and take Whole at the end.
 */
#include "apps/PeopleSheet.h"

#include "engine/physics/Colliders.h"

namespace engine {

MeshRenderer& PutMesh(const char* mesh, const Color& tint, const Vec3& position, const Vec3& scale, SceneObject* parent) {
    auto& renderer = Stage::Current().Create(mesh, parent).Add<MeshRenderer>();
    renderer.mesh = mesh;
    renderer.tint = tint;
    renderer.Owner().SetLocalPosition(position);
    renderer.Owner().SetLocalScale(scale);
    return renderer;
}

PeopleSheet::PeopleSheet(Renderer& renderer, Int2 rowSize, float lowest, float highest)
    : renderer_(renderer), rowSize_(rowSize) {
    camera_.Owner().SetTag("MainCamera");
    camera_.orthographic = true;
    camera_.orthographicSize = (highest - lowest) / 2;
    camera_.background = Rgb(0xC9D3DA);
    camera_.Owner().SetRotation(AngleAxis(4, Right));
    // Steps back from the middle of the height range along the tilted view, so that this middle
    // stays in the centre of the picture.
    camera_.Owner().SetPosition(Up * (lowest + highest) / 2.0f - camera_.Owner().Forward() * 6.0f);
    PutMesh("Box", Rgb(0x96938C), {0, -0.5f, 0}, {60, 1, 5}).Owner().Add<BoxCollider>();
}

// The middle of a column, counted from the centre. A row of 1920 by 420 from -0.1 to 2.15 is about
// 10.29 wide, so the first of eight columns is at -4.5.
Vec3 PeopleSheet::Place(size_t column, size_t columns) const {
    const float width = 2 * camera_.orthographicSize * static_cast<float>(rowSize_.x) / static_cast<float>(rowSize_.y);
    return Right * width * ((static_cast<float>(column) + 0.5f) / static_cast<float>(columns) - 0.5f);
}

void PeopleSheet::FinishRow() {
    renderer_.Draw(stage_, rowSize_);
    Picture row = renderer_.Read();
    std::ranges::copy(row.Pixels(), std::back_inserter(pixels_));
    for (Person* person : stage_.FindAll<Person>()) DestroyNow(&person->Owner());
}

Picture PeopleSheet::Whole() const {
    // The height follows from the pixels gathered so far.
    Picture whole(rowSize_.x, static_cast<int>(pixels_.size()) / rowSize_.x, {});
    std::ranges::copy(pixels_, whole.Pixels().begin());
    return whole;
}

}  // namespace engine
