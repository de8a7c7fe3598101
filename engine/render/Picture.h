#pragma once

#include "engine/render/DrawList.h"

#include <optional>

namespace engine {

// How a draw list is looked at: from above, x to the right and z up. What is left open is fitted to the content.
struct PictureView {
    std::optional<Vec3> Center;
    Vec2 Extent{0, 0};         // metres across and up; 0 is all there is
    float PixelsPerMetre = 0;  // 0 makes the longer side LongestSide pixels
    int LongestSide = 2000;
    float Tilt = 0;     // degrees away from straight down: 50 looks at the city from the side
    float Heading = 0;  // degrees: what points up in the picture; 90 is x
    Color Background = Rgb(0xF4F2EC);
    bool ScaleBar = true;
    bool NorthArrow = false;  // north is z
};

struct PictureCamera;

// An image in memory, drawn without a graphics card.
class Picture {
public:
    static Picture Of(const DrawList& list, const PictureView& view = {});
    Picture(int width, int height, const Color& color);

    int Width() const { return width_; }
    int Height() const { return height_; }
    Color At(int x, int y) const;  // from the upper left
    std::span<uint32_t> Pixels() { return pixels_; }

    std::string Png() const;  // empty when it cannot be encoded
    // Writes a PNG. False, and a line in the log, when that fails.
    bool Save(const std::string& path) const;

private:
    void Draw(const DrawList& list, const PictureCamera& camera, const Color& background);
    void DrawLegend(const PictureView& view, const PictureCamera& camera);

    int width_, height_;
    std::vector<uint32_t> pixels_;  // row by row; red, green, blue, alpha as bytes in this order
};

}  // namespace engine
