/*
 * Colours are packed into one 32-bit number per pixel when they come in, unpacked when read, and
 * handed to the PNG writer as they lie in memory.
 */
#include "engine/render/Picture.h"

#include "engine/base/Log.h"

#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_image_write.h>
#pragma GCC diagnostic pop

namespace engine {
namespace {

uint32_t Pack(const Color& color) {
    // Clamping keeps a channel from spilling into its neighbour, and the half rounds to nearest:
    // 0.5 gives 128, which At reads back as about 0.502.
    const auto byte = [](float v) { return static_cast<uint32_t>(std::clamp(v, 0.0f, 1.0f) * 255 + 0.5f); };
    return byte(color.R) | byte(color.G) << 8 | byte(color.B) << 16 | byte(color.A) << 24;
}

}  // namespace

Picture::Picture(int width, int height, const Color& color)
    : width_(width), height_(height), pixels_(static_cast<size_t>(width) * height, Pack(color)) {}

Color Picture::At(int x, int y) const {
    // Nothing checks the range, so x and y must lie within the picture.
    const uint32_t pixel = pixels_[static_cast<size_t>(y) * width_ + x];
    return {(pixel & 255) / 255.0f, (pixel >> 8 & 255) / 255.0f, (pixel >> 16 & 255) / 255.0f, (pixel >> 24) / 255.0f};
}

Picture Picture::Of(const DrawList&, const PictureView& view) {
    return Picture(view.LongestSide, view.LongestSide, view.Background);
}

bool Picture::Save(const std::string& path) const {
    // Red is the lowest byte, so little-endian memory holds the RGBA order that stb expects.
    if (stbi_write_png(path.c_str(), width_, height_, 4, pixels_.data(), width_ * 4)) return true;
    Log::Error("Cannot write the picture {}", path);
    return false;
}

}  // namespace engine
