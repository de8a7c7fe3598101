#pragma once

#include "engine/base/Maths.h"
#include "engine/scene/Assets.h"

#include <memory>
#include <span>
#include <string>
#include <vector>

namespace engine {

enum class PixelFormat : uint8_t {
    Alpha,   // one byte; reads as white with that opacity
    Rgba,    // four bytes
    Floats,  // a Vec4
};
enum class TextureFilter : uint8_t {
    Nearest,
    Linear,
    Mipmaps,  // linear, and calm from far away
};

// Pixels for materials and the interface. Rows go from the top down, and so does v in texture coordinates. A renderer
// keeps a copy on the graphics card, which follows every change and goes with the texture.
//
//     Texture atlas({512, 512}, PixelFormat::Alpha);
//     atlas.Write({16, 0}, {12, 20}, coverage);
//     Texture* sign = Texture::Load("Textures/Sign");  // content/Textures/Sign.png
//
// Fields refer to a texture as to any asset: an .asset file that names the PNG.
class Texture : public SettingsAsset {
public:
    std::string file;      // a PNG below the content folder, without the ending; read when the pixels are first asked for
    Int2 blankSize{0, 0};  // without a file it begins as so many clear pixels, for a camera to draw into
    TextureFilter filter = TextureFilter::Linear;
    bool repeats = false;

    static constexpr int LongestSide = 16384;

    Texture() = default;
    Texture(Int2 size, PixelFormat format) { Reset(size, format); }
    // Shared like an asset. Null, after one line in the log, when the file cannot be read.
    static Texture* Load(std::string_view path);

    // All pixels are zero afterwards. Throws std::invalid_argument for a side below 0 or above LongestSide.
    void Reset(Int2 size, PixelFormat format);
    // Takes the pixels of a PNG that came from outside. False, and nothing changes, when it is none or has a longer side.
    bool Decode(std::string_view png, int longestSide);
    // Replaces a rectangle, row by row. Throws std::invalid_argument when it, the format or the count does not fit.
    void Write(Int2 corner, Int2 size, std::span<const uint8_t> bytes);
    void Write(Int2 corner, Int2 size, std::span<const Vec4> pixels);

    Int2 Size() const { return Data().Size; }
    bool IsEmpty() const { return Data().Bytes.empty(); }
    PixelFormat Format() const { return Data().Format; }
    std::span<const uint8_t> Bytes() const { return Data().Bytes; }
    Color At(int x, int y) const;  // what a camera draws into the texture is on the card only

    // For renderers, which keep copies. The identity expires with the texture, and with each Reset.
    std::weak_ptr<const void> Identity() const;
    uint64_t Version() const { return Data().Version; }
    struct Rows {
        int First = 0, Count = 0;
    };
    Rows ChangedSince(uint64_t version) const;

private:
    struct Pixels {
        Int2 Size{0, 0};
        PixelFormat Format = PixelFormat::Rgba;
        std::vector<uint8_t> Bytes;
        std::vector<uint64_t> RowVersions;
        uint64_t Version = 1;
    };
    static std::shared_ptr<Pixels> Blank(Int2 size, PixelFormat format);
    static std::shared_ptr<Pixels> ReadPng(const std::string& path);
    Pixels& Data() const;

    mutable std::shared_ptr<Pixels> pixels_;
};

constexpr int BytesOf(PixelFormat format) { return format == PixelFormat::Alpha ? 1 : format == PixelFormat::Rgba ? 4 : 16; }

}  // namespace engine
