#pragma once

#include "engine/render/pictures/Outlines.h"

namespace engine {

// Fills outlines in one tile of a picture, with smooth borders.
class Filler {
public:
    static constexpr int TileSide = 64;  // pixels

    // A tile of the picture that begins at these pixels. `stride` is the picture's width.
    Filler(uint32_t* picture, int stride, int left, int top, int width, int height)
        : pixels_(picture + static_cast<size_t>(top) * stride + left),
          stride_(stride),
          left_(left),
          top_(top),
          right_(left + width),
          bottom_(top + height) {}

    void Fill(const Outline& outline, const Edge* edges);

private:
    void AddEdge(Vec2 from, Vec2 to);
    void AddPiece(Vec2 from, Vec2 to, float sign);

    uint32_t* pixels_;
    int stride_;
    int left_, top_, right_, bottom_;

    // The part of the tile that the current outline touches. The sum over a row of cells, up to and including a
    // pixel's, is how much of that pixel is covered; edges that go down and edges that go up cancel out.
    int width_ = 0, height_ = 0;
    float cells_[TileSide][TileSide + 2] = {};
};

// Red, green, blue and alpha as bytes, in this order in memory.
uint32_t PackPixel(const Color& color);

}  // namespace engine
