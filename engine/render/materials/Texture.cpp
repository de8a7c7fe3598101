/*
 * Holds the pixels of a texture, which Data makes on first demand from a PNG or as a blank
 * picture. Write stamps the rows it touches with a rising version, and ChangedSince turns the
 * stamps into the range of rows that a holder of an older copy has to fetch. Reset and Decode put
 * a new Pixels object in place, which Identity reveals, and whose stamps start over.
 */
#include "engine/render/Texture.h"

#include "engine/base/Log.h"
#include "engine/scene/Describe.h"

#include <cstring>
#include <filesystem>
#include <map>

#define STB_IMAGE_IMPLEMENTATION
#define STB_IMAGE_STATIC
#define STBI_ONLY_PNG
#define STBI_NO_LINEAR
// The same limit as in Blank, so a picture that the decoder accepts does not make Blank throw for
// its size.
#define STBI_MAX_DIMENSIONS ::engine::Texture::LongestSide
#pragma GCC diagnostic ignored "-Wunused-function"
#include <stb/stb_image.h>

namespace engine {

ASSET(Texture) {
    field("file", &Texture::file).Help("A PNG below the content folder, without the ending");
    field("blankSize", &Texture::blankSize).Range(0, Texture::LongestSide).Help("Without a file: for a camera to draw into");
    field("filter", &Texture::filter);
    field("repeats", &Texture::repeats).Help("Beyond its borders it begins anew");
}

namespace {

using Decoded = std::unique_ptr<uint8_t, decltype([](uint8_t* bytes) { stbi_image_free(bytes); })>;

// Compares whole parts of the path: a/../b is refused, while a..b passes.
bool StaysInContent(const std::filesystem::path& path) {
    return path.is_relative() && std::find(path.begin(), path.end(), "..") == path.end();
}

}  // namespace

Texture* Texture::Load(std::string_view path) {
    static PerPeer<std::map<std::string, Ref<Texture>>> loaded;
    Ref<Texture>& texture = (*loaded)[std::string(path)];
    // A file that could not be read stays in the map as an empty texture, so asking again does not
    // read it again.
    if (!texture) {
        texture = Assets::Create<Texture>(std::string(path));
        texture->file = path;
        texture->filter = TextureFilter::Mipmaps;
    }
    return texture->IsEmpty() ? nullptr : texture.Get();
}

std::shared_ptr<Texture::Pixels> Texture::Blank(Int2 size, PixelFormat format) {
    if (std::min(size.x, size.y) < 0 || std::max(size.x, size.y) > LongestSide)
        throw std::invalid_argument(fmt::format("A texture cannot have {} x {} pixels", size.x, size.y));
    const auto rows = static_cast<size_t>(size.y);
    return std::make_shared<Pixels>(Pixels{.Size = size,
                                           .Format = format,
                                           .Bytes = std::vector<uint8_t>(rows * static_cast<size_t>(size.x * BytesOf(format))),
                                           .RowVersions = std::vector<uint64_t>(rows, 1)});
}

std::shared_ptr<Texture::Pixels> Texture::ReadPng(const std::string& path) {
    const std::string name = fmt::format("{}/{}.png", Assets::Root(), path);
    Int2 size{0, 0};
    const bool isAllowed = StaysInContent(path);
    // The 4 makes the decoder deliver four channels whatever the file holds, as the Rgba copy
    // below expects. A path that is not allowed never reaches the disk.
    const Decoded bytes(isAllowed ? stbi_load(name.c_str(), &size.x, &size.y, nullptr, 4) : nullptr);
    if (!bytes) {
        const char* reason = isAllowed ? stbi_failure_reason() : "it lies outside the content folder";
        Log::Error("Cannot read the texture {}: {}", name, reason ? reason : "it is damaged");
        // Empty pixels rather than none: Data would otherwise try the file, and log the error, at
        // each call.
        return Blank({0, 0}, PixelFormat::Rgba);
    }
    const std::shared_ptr<Pixels> pixels = Blank(size, PixelFormat::Rgba);
    std::copy_n(bytes.get(), pixels->Bytes.size(), pixels->Bytes.begin());
    return pixels;
}

Texture::Pixels& Texture::Data() const {
    if (!pixels_) pixels_ = file.empty() ? Blank(blankSize, PixelFormat::Rgba) : ReadPng(file);
    return *pixels_;
}

void Texture::Reset(Int2 size, PixelFormat format) { pixels_ = Blank(size, format); }

bool Texture::Decode(std::string_view png, int longestSide) {
    const auto* begin = reinterpret_cast<const uint8_t*>(png.data());
    const auto length = static_cast<int>(png.size());
    Int2 size{0, 0};
    // Asks for the size in the header first, so that too large a picture is refused before it is
    // unpacked. Until Reset the old pixels stay, so a failure changes nothing.
    if (!stbi_info_from_memory(begin, length, &size.x, &size.y, nullptr) || std::max(size.x, size.y) > longestSide)
        return false;
    const Decoded bytes(stbi_load_from_memory(begin, length, &size.x, &size.y, nullptr, 4));
    if (!bytes) return false;
    Reset(size, PixelFormat::Rgba);
    std::copy_n(bytes.get(), pixels_->Bytes.size(), pixels_->Bytes.begin());
    return true;
}

void Texture::Write(Int2 corner, Int2 size, std::span<const uint8_t> bytes) {
    Pixels& pixels = Data();
    const auto pixelBytes = static_cast<size_t>(BytesOf(pixels.Format));
    const size_t rowBytes = static_cast<size_t>(size.x) * pixelBytes;
    // Subtracts instead of adding corner and size, whose sum could overflow. In a texture 64 wide,
    // a corner at 60 leaves room for 4 pixels, not 5.
    const bool isInside = std::min({corner.x, corner.y, size.x, size.y}) >= 0 && size.x <= pixels.Size.x - corner.x &&
                          size.y <= pixels.Size.y - corner.y;
    if (!isInside || bytes.size() != rowBytes * static_cast<size_t>(size.y)) {
        throw std::invalid_argument(fmt::format("{} bytes for {} x {} pixels at {}, {} do not fit a texture of {} x {}",
                                                bytes.size(), size.x, size.y, corner.x, corner.y, pixels.Size.x,
                                                pixels.Size.y));
    }
    // An empty write is valid but must not raise the version, and there is no first byte to take
    // the address of.
    if (bytes.empty()) return;
    // Raised once for the whole write, so its rows share a stamp above those of earlier writes to
    // these pixels.
    ++pixels.Version;
    for (int row = 0; row < size.y; ++row) {
        const auto first = static_cast<size_t>((corner.y + row) * pixels.Size.x + corner.x);
        std::memcpy(&pixels.Bytes[first * pixelBytes], &bytes[static_cast<size_t>(row) * rowBytes], rowBytes);
        pixels.RowVersions[static_cast<size_t>(corner.y + row)] = pixels.Version;
    }
}

// The texture's pixels must be as wide as a Vec4, or the byte count fails the check in the other
// Write.
void Texture::Write(Int2 corner, Int2 size, std::span<const Vec4> pixels) {
    Write(corner, size, std::span(reinterpret_cast<const uint8_t*>(pixels.data()), pixels.size_bytes()));
}

Color Texture::At(int x, int y) const {
    const Pixels& pixels = Data();
    if (x < 0 || y < 0 || x >= pixels.Size.x || y >= pixels.Size.y) return {0, 0, 0, 0};
    // Rows follow each other without gaps: in an Rgba texture 8 wide, the pixel at 3, 2 begins at
    // byte (2 * 8 + 3) * 4 = 76.
    const uint8_t* at = &pixels.Bytes[static_cast<size_t>(y * pixels.Size.x + x) * static_cast<size_t>(BytesOf(pixels.Format))];
    if (pixels.Format == PixelFormat::Alpha) return {1, 1, 1, at[0] / 255.0f};
    if (pixels.Format == PixelFormat::Rgba) return {at[0] / 255.0f, at[1] / 255.0f, at[2] / 255.0f, at[3] / 255.0f};
    float parts[4];
    // Copied, since the bytes need not be aligned for floats. These parts are not scaled and may
    // exceed 1.
    std::memcpy(parts, at, sizeof(parts));
    return {parts[0], parts[1], parts[2], parts[3]};
}

std::weak_ptr<const void> Texture::Identity() const {
    // Makes the pixels if there are none yet, as a weak pointer to nothing would identify nothing.
    // Being weak, the result does not keep replaced pixels alive.
    Data();
    return pixels_;
}

Texture::Rows Texture::ChangedSince(uint64_t version) const {
    const std::vector<uint64_t>& rows = Data().RowVersions;
    const auto isNewer = [version](uint64_t row) { return row > version; };
    const auto first = std::find_if(rows.begin(), rows.end(), isNewer);
    if (first == rows.end()) return {};
    // Searching from the back gives the end after the last newer row. Unchanged rows in between
    // are included: stamps 1, 3, 1, 3, 1 and version 1 give first row 1 and 3 rows.
    const auto end = std::find_if(rows.rbegin(), rows.rend(), isNewer).base();
    return {static_cast<int>(first - rows.begin()), static_cast<int>(end - first)};
}

}  // namespace engine
