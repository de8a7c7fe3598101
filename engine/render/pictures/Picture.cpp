/*
 * Draws a DrawList into an image in memory and encodes that as PNG. Picture::Of chooses a parallel
 * projection and a size from the view and the shapes, draws the shapes, then draws the scale bar
 * and north arrow over them in a second pass. A pass has two stages, each spread over the cores:
 * batches of shapes become outlines sorted by tile, then tiles are filled from the batches. The
 * second stage needs the first to be complete, and goes through the batches in order so that later
 * shapes cover earlier ones.
 */
#include "engine/render/Picture.h"

#include "engine/base/Log.h"
#include "engine/base/OutputFile.h"
#include "engine/render/pictures/Filler.h"

#include <thread>

#define STB_IMAGE_WRITE_IMPLEMENTATION
#define STB_IMAGE_WRITE_STATIC
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_image_write.h>
#pragma GCC diagnostic pop

#include <mutex>

namespace engine {
namespace {

constexpr int LongestPictureSide = 16384;  // a gigabyte

// Calls work(i) once for each i below count, in no fixed order. Threads take the next number from
// a shared counter, so a slow item holds up only the thread that has it. The helpers join when
// their vector goes out of scope, so all work is done on return.
template <typename Work>
void OnAllCores(size_t count, const Work& work) {
    std::atomic<size_t> next = 0;
    const auto take = [&] {
        for (size_t i; (i = next++) < count;) work(i);
    };
    std::vector<std::jthread> helpers;
    // hardware_concurrency may return 0 where the number is unknown; then there are no helpers and
    // the calling thread does everything.
    const size_t cores = std::min<size_t>(std::thread::hardware_concurrency(), count);
    for (size_t i = 1; i < cores; ++i) helpers.emplace_back(take);
    take();
}

constexpr int Side = Filler::TileSide;

// Neighbouring shapes, their outlines, and which of these touch each tile.
struct Batch {
    std::span<const DrawShape> Shapes;
    Outlines Drawn;
    std::vector<uint32_t> Ends;    // of each tile's part of ByTile
    std::vector<uint32_t> ByTile;  // in the order in which they cover each other

    void Draw(const DrawList& list, int across, int down) {
        for (const DrawShape& shape : Shapes) Drawn.Add(list, shape);

        // Visits each tile that an outline's box touches. The clamp makes the loops empty for
        // boxes outside the picture: to the left of it High gives -1, to the right Low gives
        // `across`. It also keeps far coordinates within the range of an int.
        const auto eachTile = [&](const auto& visit) {
            const auto tile = [](float pixel, int count) {
                return static_cast<int>(std::clamp(std::floor(pixel / Side), -1.0f, static_cast<float>(count)));
            };
            uint32_t index = 0;
            for (const Outline& outline : Drawn.All()) {
                const int right = std::min(tile(outline.High.x, across), across - 1);
                const int bottom = std::min(tile(outline.High.y, down), down - 1);
                for (int y = std::max(tile(outline.Low.y, down), 0); y <= bottom; ++y) {
                    for (int x = std::max(tile(outline.Low.x, across), 0); x <= right; ++x) visit(y * across + x, index);
                }
                ++index;
            }
        };
        // A counting sort. With 2, 0 and 1 outlines on three tiles, Ends is 0 2 0 1 after counting
        // and 0 2 2 3 after summing: where each tile starts. Placing the indices moves each start
        // on to the tile's end, 2 2 3 3. Both passes must visit the same tiles.
        Ends.resize(static_cast<size_t>(across) * down + 1);
        eachTile([&](int tile, uint32_t) { ++Ends[tile + 1]; });
        for (size_t i = 1; i < Ends.size(); ++i) Ends[i] += Ends[i - 1];
        ByTile.resize(Ends.back());
        eachTile([&](int tile, uint32_t index) { ByTile[Ends[tile]++] = index; });
    }

    void Fill(Filler& filler, size_t tile) const {
        for (uint32_t i = tile == 0 ? 0 : Ends[tile - 1]; i < Ends[tile]; ++i) {
            const Outline& outline = Drawn.All()[ByTile[i]];
            filler.Fill(outline, Drawn.EdgesOf(outline));
        }
    }
};

struct Bounds {
    Vec2 Low{INFINITY, INFINITY}, High{-INFINITY, -INFINITY};

    void Add(Vec2 point, float around) {
        // A single NaN or infinity carries over into the sum; such a point would spoil the whole
        // box.
        if (!std::isfinite(point.x + point.y + around)) return;
        Low = glm::min(Low, point - around);
        High = glm::max(High, point + around);
    }
};

Bounds BoundsOf(const DrawList& list, const PictureCamera& camera) {
    Bounds bounds;
    for (const auto& [layer, shapes] : list.Layers()) {
        for (const DrawShape& shape : shapes) {
            // A disc's size is its radius; for the other kinds half the size lies on either side.
            const float around = shape.Kind == ShapeKind::Disc ? shape.Size : shape.Size / 2;
            for (const Vec3& point : list.Points(shape)) {
                bounds.Add({Dot(camera.Right, point), Dot(camera.Up, point)}, around);
            }
        }
    }
    // Nothing was added, so Low is still infinite. A box of two by two metres gives the picture an
    // extent to divide by.
    if (bounds.Low.x > bounds.High.x) bounds = {{-1, -1}, {1, 1}};
    return bounds;
}

// The longest round length that takes at most `pixels`.
float RoundLength(float pixels, float pixelsPerMetre) {
    // 300 pixels at 4 pixels a metre allow 75 metres. The power is 10 and 75 reaches 5 times that,
    // so the result is 50.
    const float most = pixels / pixelsPerMetre;
    const float power = std::pow(10.0f, std::floor(std::log10(most)));
    return power * (most >= power * 5 ? 5 : most >= power * 2 ? 2 : 1);
}

}  // namespace

Picture::Picture(int width, int height, const Color& color)
    : width_(width), height_(height), pixels_(static_cast<size_t>(width) * height, PackPixel(color)) {}

Color Picture::At(int x, int y) const {
    // Red is in the lowest byte, alpha in the highest. x and y must lie within the picture.
    const uint32_t pixel = pixels_[static_cast<size_t>(y) * width_ + x];
    return {(pixel & 255) / 255.0f, (pixel >> 8 & 255) / 255.0f, (pixel >> 16 & 255) / 255.0f, (pixel >> 24) / 255.0f};
}

Picture Picture::Of(const DrawList& list, const PictureView& view) {
    const float heading = view.Heading * DegreesToRadians, tilt = view.Tilt * DegreesToRadians;
    PictureCamera camera;
    // Two unit vectors at right angles. With heading 0, tilt 0 has z upwards in the picture, as on
    // a map, and tilt 90 has y upwards, as in a view from the side.
    camera.Right = {std::cos(heading), 0, -std::sin(heading)};
    camera.Up = Vec3(std::sin(heading), 0, std::cos(heading)) * std::cos(tilt) + Vec3(0, std::sin(tilt), 0);

    Vec2 center(0, 0), extent = view.Extent;
    if (!view.Center || extent.x <= 0 || extent.y <= 0) {
        const Bounds content = BoundsOf(list, camera);
        center = (content.Low + content.High) * 0.5f;
        const Vec2 size = content.High - content.Low;
        // Content of 100 by 40 metres gets a margin of 3.5, so an extent of 107 by 47. The half
        // metre leaves room even around a single point.
        const float margin = 0.03f * std::max(size.x, size.y) + 0.5f;
        if (extent.x <= 0) extent.x = size.x + 2 * margin;
        if (extent.y <= 0) extent.y = size.y + 2 * margin;
    }
    if (view.Center) center = {Dot(camera.Right, *view.Center), Dot(camera.Up, *view.Center)};

    const float longest = std::max(extent.x, extent.y);
    camera.PixelsPerMetre = view.PixelsPerMetre > 0 ? view.PixelsPerMetre : view.LongestSide / longest;
    // 1000 metres at 20 pixels a metre would take 20000 pixels, so the scale falls to 16.384.
    if (camera.PixelsPerMetre * longest > LongestPictureSide) {
        camera.PixelsPerMetre = LongestPictureSide / longest;
        Log::Warning("The picture would be too large; it is drawn with {:.3g} pixels a metre", camera.PixelsPerMetre);
    }
    camera.UpperLeft = {center.x - extent.x / 2, center.y + extent.y / 2};
    const auto pixels = [&](float metres) {
        return std::max(1, static_cast<int>(std::lround(metres * camera.PixelsPerMetre)));
    };

    Picture picture(pixels(extent.x), pixels(extent.y), view.Background);
    picture.Draw(list, camera, view.Background);
    picture.DrawLegend(view, camera);
    return picture;
}

void Picture::Draw(const DrawList& list, const PictureCamera& camera, const Color& background) {
    constexpr size_t BatchSize = 8192;
    std::vector<Batch> batches;
    for (const auto& [layer, shapes] : list.Layers()) {
        for (size_t first = 0; first < shapes.size(); first += BatchSize) {
            const size_t count = std::min(BatchSize, shapes.size() - first);
            batches.push_back({{&shapes[first], count}, Outlines(camera, background), {}, {}});
        }
    }

    const int across = (width_ + Side - 1) / Side, down = (height_ + Side - 1) / Side;
    OnAllCores(batches.size(), [&](size_t i) { batches[i].Draw(list, across, down); });
    OnAllCores(static_cast<size_t>(across) * down, [&](size_t tile) {
        const int left = static_cast<int>(tile) % across * Side, top = static_cast<int>(tile) / across * Side;
        // Tiles do not overlap, so threads write different pixels and need no lock. Those at the
        // right and bottom are cut to the picture.
        Filler filler(pixels_.data(), width_, left, top, std::min(Side, width_ - left), std::min(Side, height_ - top));
        for (const Batch& batch : batches) batch.Fill(filler, tile);
    });
}

void Picture::DrawLegend(const PictureView& view, const PictureCamera& camera) {
    const Color& paper = view.Background;
    const Color ink = paper.R + paper.G + paper.B > 1.5f ? Rgb(0x404040) : Rgb(0xE0E0E0);
    const auto width = static_cast<float>(width_), height = static_cast<float>(height_);
    // A list of its own whose metres are pixels, from the lower left.
    DrawList legend;
    if (view.ScaleBar && width_ >= 200 && height_ >= 60) {
        // A picture 1070 pixels wide at 10 pixels a metre allows 267.5 pixels: the bar stands for
        // 20 metres and ends at 20 + 200 = 220.
        const float metres = RoundLength(std::min(width / 4, 300.0f), camera.PixelsPerMetre);
        const float end = std::round(20 + metres * camera.PixelsPerMetre);
        const Vec3 bar[] = {{20.5f, 0, 26}, {20.5f, 0, 20.5f}, {end + 0.5f, 0, 20.5f}, {end + 0.5f, 0, 26}};
        legend.Line(bar, Color{paper.R, paper.G, paper.B, 0.8f}, 5);
        legend.Line(bar, ink, 1.5f);
        legend.Text({(20 + end) / 2, 0, 33},
                    metres >= 1000 ? fmt::format("{:g} km", metres / 1000) : fmt::format("{:g} m", metres), ink, 10);
    }
    if (view.NorthArrow) {
        // PixelsAlong counts y downwards and the legend counts it upwards, hence the minus in
        // `way`.
        const Vec2 north = glm::normalize(camera.PixelsAlong({0, 0, 1}));
        const Vec3 middle(width - 40, 0, height - 40), way(north.x * 20, 0, -north.y * 20);
        legend.Arrow(middle - way, middle + way * 0.4f, ink, 2);
        legend.Text(middle + way * 0.95f, "N", ink, 11);
    }
    Draw(legend, {.UpperLeft = {0, height}}, paper);
}

std::string Picture::Png() const {
    std::vector<uint8_t> bytes(pixels_.size() * 3);
    for (size_t i = 0; i < pixels_.size(); ++i) {
        for (int channel = 0; channel < 3; ++channel) {
            bytes[i * 3 + channel] = static_cast<uint8_t>(pixels_[i] >> (8 * channel));
        }
    }
    // Drawings with plain areas become smaller without filters, and are written in a third of the time.
    static std::once_flag once;
    // These are globals of the library, so they are set only once even if several threads encode
    // pictures.
    std::call_once(once, [] {
        stbi_write_force_png_filter = 0;
        stbi_write_png_compression_level = 5;
    });
    std::string png;
    const auto append = [](void* to, void* data, int size) {
        static_cast<std::string*>(to)->append(static_cast<char*>(data), size);
    };
    stbi_write_png_to_func(append, &png, width_, height_, 3, bytes.data(), width_ * 3);
    return png;
}

bool Picture::Save(const std::string& path) const {
    if (const std::string png = Png(); !png.empty()) return OutputFile::Write(path, png);
    Log::Error("Cannot encode the picture {}", path);
    return false;
}

}  // namespace engine
