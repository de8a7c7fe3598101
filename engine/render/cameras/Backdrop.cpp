/*
 * Makes a blank texture on the first request while a maker is registered, and leaves an order with
 * it that the next TakeOrder turns into one new Backdrop.
 */
#include "engine/render/Backdrop.h"

#include "engine/render/Texture.h"
#include "engine/render/meshes/Libraries.h"

namespace engine {

namespace {

constexpr Int2 Pixels{1920, 1080};

std::unique_ptr<Backdrop> (*makeBackdrop)() = nullptr;

struct Shot {
    std::unique_ptr<Texture> Picture;
    bool IsOrdered = false;
};
PerStage<Shot> shot;

}  // namespace

Backdrop::Entry::Entry(std::unique_ptr<Backdrop> (*make)()) { makeBackdrop = make; }

const Texture* Backdrop::Picture() {
    if (makeBackdrop && !shot->Picture) {
        *shot = {.Picture = std::make_unique<Texture>(Pixels, PixelFormat::Rgba), .IsOrdered = true};
        shot->Picture->filter = TextureFilter::Mipmaps;
    }
    return shot->Picture.get();
}

// An order exists only where Picture found a maker, so makeBackdrop is not null when called.
std::unique_ptr<Backdrop> Backdrop::TakeOrder() { return std::exchange(shot->IsOrdered, false) ? makeBackdrop() : nullptr; }

}  // namespace engine
