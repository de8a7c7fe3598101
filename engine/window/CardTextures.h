#pragma once

#include "engine/window/Graphics.h"

#include <cstdint>
#include <map>
#include <memory>

namespace engine {

class Texture;

// The copies of textures on the graphics card.
class CardTextures {
public:
    // Binds the up-to-date copy to a texture unit, and makes that the active one. No texture, or an empty one, is white.
    GLuint Bind(const Texture* texture, int unit = 0);
    GLuint BindToDrawInto(const Texture& texture);
    void ForgetTheDead();  // once a frame
    size_t Bytes() const;

private:
    struct Copy {
        GraphicsTexture Id;
        uint64_t Version = 0;
        size_t Bytes = 0;
        bool HasMipmaps = false;
    };
    GLuint BindWhite();
    static void Update(Copy& copy, const Texture& texture);

    std::map<std::weak_ptr<const void>, Copy, std::owner_less<>> copies_;
    GraphicsTexture white_;
};

}  // namespace engine
