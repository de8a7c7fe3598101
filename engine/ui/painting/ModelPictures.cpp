#include "engine/ui/painting/ModelPictures.h"

#include "engine/render/Portrait.h"

#include <list>

namespace engine::ui {

namespace {

constexpr int Side = 512;  // pixels: some are shown as large as a card

struct ModelPicture {
    Ref<const SceneObject> Model;
    Texture Picture{{Side, Side}, PixelFormat::Rgba};
};
PerPeer<std::list<ModelPicture>> pictures;

}  // namespace

const Texture& PictureOf(const SceneObject& model) {
    for (const ModelPicture& known : *pictures) {
        if (known.Model == &model) return known.Picture;
    }
    pictures->remove_if([](const ModelPicture& old) { return !old.Model; });
    ModelPicture& taken = pictures->emplace_back();
    taken.Model = model;
    taken.Picture.filter = TextureFilter::Mipmaps;
    Portrait{.Of = model, .Into = taken.Picture}.Order();
    return taken.Picture;
}

}  // namespace engine::ui
