#pragma once

#include "engine/render/Texture.h"

namespace engine::ui {

// The picture of a template. It is taken on first use, and kept while the template lives.
const Texture& PictureOf(const SceneObject& model);

}  // namespace engine::ui
