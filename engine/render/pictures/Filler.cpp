/*
 * Fills polygons with smooth borders by adding up signed areas. Fill cuts an outline's bounds to
 * the tile and passes each edge on relative to that area: AddEdge clips it, AddPiece splits it
 * into rows, and AddToRow notes in the cells how the coverage changes. Fill then sums each row
 * from left to right, blends the colour by the result and clears the cells it used. The next
 * outline relies on finding them all zero.
 */
#include "engine/render/pictures/Filler.h"

namespace engine {
namespace {

// An edge that goes from `low` to `high` within one row, and down by `height` of it.
void AddToRow(float* cells, float low, float high, float height) {
    int cell = static_cast<int>(low);
    if (high <= static_cast<float>(cell + 1)) {
        // The part of the pixel to the right of the edge is covered, and the next cell brings the
        // sum up to the full height. From 2.25 to 2.75 with height 1, cells 2 and 3 get 0.5 each,
        // so pixel 2 is half covered and pixel 3 wholly.
        const float covered = height * (static_cast<float>(cell + 1) - (low + high) / 2);
        cells[cell] += covered;
        cells[cell + 1] += height - covered;
        return;
    }
    const float perPixel = height / (high - low);
    float before = 0;
    for (; static_cast<float>(cell) < high; ++cell) {
        const float from = std::max(low, static_cast<float>(cell)), to = std::min(high, static_cast<float>(cell + 1));
        // The part of the edge before this pixel covers its full width, the part inside covers
        // half of what it crosses and all to the right. From 0 to 2 with height 1, the coverage is
        // 0.25, 0.75, then 1, so the cells get 0.25, 0.5 and 0.25.
        const float covered = perPixel * (from - low + (to - from) * (static_cast<float>(cell + 1) - (from + to) / 2));
        cells[cell] += covered - before;
        before = covered;
    }
    cells[cell] += height - before;
}

uint32_t Mix(uint32_t below, uint32_t above, uint32_t alpha) {
    const auto two = [alpha](uint32_t b, uint32_t a) {  // two channels at once
        // Adding 128 and then the upper byte divides by 255 with rounding. A channel reaches at
        // most 255 * 255 + 128 = 65153, which fits in 16 bits and does not spill into its
        // neighbour.
        const uint32_t sum = a * alpha + b * (255 - alpha) + 0x800080;
        return (sum + (sum >> 8 & 0xFF00FF)) >> 8 & 0xFF00FF;
    };
    return two(below & 0xFF00FF, above & 0xFF00FF) | two(below >> 8 & 0xFF00FF, above >> 8 & 0xFF00FF) << 8;
}

}  // namespace

// The colour's own alpha is left out; Fill applies it as opacity.
uint32_t PackPixel(const Color& color) {
    const auto byte = [](float v) { return static_cast<uint32_t>(std::clamp(v, 0.0f, 1.0f) * 255 + 0.5f); };
    return byte(color.R) | byte(color.G) << 8 | byte(color.B) << 16 | 0xFF000000u;
}

void Filler::Fill(const Outline& outline, const Edge* edges) {
    // Limited while still a float, because converting a float that is out of an int's range is
    // undefined.
    const auto clamp = [](float pixel, int low, int high) {
        return static_cast<int>(std::clamp(pixel, static_cast<float>(low), static_cast<float>(high)));
    };
    const int left = clamp(std::floor(outline.Low.x), left_, right_);
    const int top = clamp(std::floor(outline.Low.y), top_, bottom_);
    width_ = clamp(std::ceil(outline.High.x), left_, right_) - left;
    height_ = clamp(std::ceil(outline.High.y), top_, bottom_) - top;
    if (width_ == 0 || height_ == 0) return;

    const Vec2 corner(left, top);
    for (uint32_t i = 0; i < outline.Count; ++i) AddEdge(edges[i].From - corner, edges[i].To - corner);

    const uint32_t color = PackPixel(outline.Tint);
    const float opacity = std::clamp(outline.Tint.A, 0.0f, 1.0f) * 255;
    for (int y = 0; y < height_; ++y) {
        uint32_t* row = pixels_ + static_cast<ptrdiff_t>(top - top_ + y) * stride_ + (left - left_);
        float covered = 0;
        for (int x = 0; x < width_; ++x) {
            covered += cells_[y][x];
            // The sign depends on which way round the outline runs, so only the size counts.
            // Overlapping parts may add up to more than 1.
            const auto alpha = static_cast<uint32_t>(std::min(std::abs(covered), 1.0f) * opacity + 0.5f);
            if (alpha == 255) {
                row[x] = color;
            } else if (alpha > 0) {
                row[x] = Mix(row[x], color, alpha);
            }
        }
        // An edge on the right border writes to cells width_ and width_ + 1, so these two are
        // cleared as well.
        std::fill_n(cells_[y], width_ + 2, 0.0f);
    }
}

void Filler::AddEdge(Vec2 from, Vec2 to) {
    const auto right = static_cast<float>(width_), bottom = static_cast<float>(height_);
    const float sign = from.y < to.y ? 1.0f : -1.0f;
    if (sign < 0) std::swap(from, to);
    // Level edges change no coverage and would divide by zero below. Edges right of the area touch
    // none of its pixels, but those on the left stay, since they cover everything to their right.
    if (from.y == to.y || to.y <= 0 || from.y >= bottom || (from.x >= right && to.x >= right)) return;
    const float slope = (to.x - from.x) / (to.y - from.y);
    if (from.y < 0) from = {from.x - from.y * slope, 0};
    if (to.y > bottom) to = {to.x + (bottom - to.y) * slope, bottom};

    // To the left of the area an edge counts as if it ran down the border. So it is cut where it crosses a border.
    const auto clamped = [&](float y) { return Vec2(std::clamp(from.x + (y - from.y) * slope, 0.0f, right), y); };
    float cuts[4] = {from.y, from.y, from.y, to.y};
    if (std::min(from.x, to.x) < 0 || std::max(from.x, to.x) > right) {
        // With a right border of 2, an edge from (-1, 0) to (3, 4) is cut at y = 1 and y = 3. For
        // an upright edge the division gives an infinity, which the clamp turns into one of its
        // ends.
        cuts[1] = std::clamp(from.y - from.x / slope, from.y, to.y);
        cuts[2] = std::clamp(from.y + (right - from.x) / slope, from.y, to.y);
        if (cuts[1] > cuts[2]) std::swap(cuts[1], cuts[2]);
    }
    for (int i = 0; i < 3; ++i) {
        if (cuts[i] < cuts[i + 1]) AddPiece(clamped(cuts[i]), clamped(cuts[i + 1]), sign);
    }
}

void Filler::AddPiece(Vec2 from, Vec2 to, float sign) {
    const float slope = (to.x - from.x) / (to.y - from.y);
    const float low = std::min(from.x, to.x), high = std::max(from.x, to.x);
    Vec2 at = from;
    for (int row = static_cast<int>(from.y); at.y < to.y; ++row) {
        const float y = std::min(to.y, static_cast<float>(row + 1));
        // Computed from the start of the piece, so errors do not build up from row to row, and
        // clamped so that rounding cannot lead outside the cells.
        const Vec2 next(std::clamp(from.x + (y - from.y) * slope, low, high), y);
        AddToRow(cells_[row], std::min(at.x, next.x), std::max(at.x, next.x), (y - at.y) * sign);
        at = next;
    }
}

}  // namespace engine
