/*
 * Keeps a copy of each texture on the card, found by the texture's identity, and brings it up to
 * date while binding it. Bind makes the copy at first sight, sends the rows changed since the
 * copied version, renews stale mipmaps if the filter wants them and sets the sampling. A missing
 * or empty texture is replaced by one white pixel.
 */
#include "engine/window/CardTextures.h"

#include "engine/render/Texture.h"

namespace engine {

namespace {

struct Layout {
    GLint OnCard;
    GLenum Channels, Numbers;
};

Layout LayoutOf(PixelFormat format) {
    if (format == PixelFormat::Alpha) return {GL_R8, GL_RED, GL_UNSIGNED_BYTE};
    return format == PixelFormat::Rgba ? Layout{GL_RGBA8, GL_RGBA, GL_UNSIGNED_BYTE} : Layout{GL_RGBA32F, GL_RGBA, GL_FLOAT};
}

void Allocate(const Texture& texture) {
    const Layout layout = LayoutOf(texture.Format());
    glTexImage2D(GL_TEXTURE_2D, 0, layout.OnCard, texture.Size().x, texture.Size().y, 0, layout.Channels, layout.Numbers,
                 nullptr);
    // The card holds a single red channel for these. Shaders then read white with that channel as
    // alpha: a byte of 128 gives (1, 1, 1, 0.5).
    constexpr GLint White[] = {GL_ONE, GL_ONE, GL_ONE, GL_RED};
    if (texture.Format() == PixelFormat::Alpha) glTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_SWIZZLE_RGBA, White);
}

void SetSampling(TextureFilter filter, bool repeats) {
    // Magnifying knows no mipmaps, so that filter counts as linear here.
    const GLint near = filter == TextureFilter::Nearest ? GL_NEAREST : GL_LINEAR;
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, near);
    glTexParameteri(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, filter == TextureFilter::Mipmaps ? GL_LINEAR_MIPMAP_LINEAR : near);
    for (const GLenum axis : {GL_TEXTURE_WRAP_S, GL_TEXTURE_WRAP_T})
        glTexParameteri(GL_TEXTURE_2D, axis, repeats ? GL_REPEAT : GL_CLAMP_TO_EDGE);
}

}  // namespace

GLuint CardTextures::Bind(const Texture* texture, int unit) {
    glActiveTexture(GL_TEXTURE0 + static_cast<GLenum>(unit));
    if (!texture || texture->IsEmpty()) return BindWhite();
    Copy& copy = copies_[texture->Identity()];
    const bool isNew = !copy.Id;
    if (isNew) copy = {.Id = Make<GraphicsTexture>(glGenTextures), .Bytes = texture->Bytes().size()};
    glBindTexture(GL_TEXTURE_2D, copy.Id);
    // This reserves room without pixels. They arrive through Update, which relies on the Version
    // of a fresh copy differing from the texture's.
    if (isNew) Allocate(*texture);
    if (copy.Version != texture->Version()) Update(copy, *texture);
    // Has to come after Update, which marks the mipmaps as stale. The flag is touched only when
    // the filter wants mipmaps, so other textures do not pay for them.
    if (texture->filter == TextureFilter::Mipmaps && !std::exchange(copy.HasMipmaps, true)) glGenerateMipmap(GL_TEXTURE_2D);
    // Set at each bind, since the copy does not remember which filter and wrapping it had.
    SetSampling(texture->filter, texture->repeats);
    return copy.Id;
}

GLuint CardTextures::BindToDrawInto(const Texture& texture) {
    const GLuint id = Bind(&texture);
    // Drawing changes the largest level alone, so the next Bind that wants mipmaps has to make
    // them again.
    copies_[texture.Identity()].HasMipmaps = false;
    return id;
}

void CardTextures::Update(Copy& copy, const Texture& texture) {
    const Layout layout = LayoutOf(texture.Format());
    const Texture::Rows rows = texture.ChangedSince(copy.Version);
    const auto rowBytes = static_cast<size_t>(texture.Size().x * BytesOf(texture.Format()));
    // The rows lie without padding. At the default alignment of 4, an Alpha texture 5 pixels wide
    // would be read in steps of 8 bytes instead of 5.
    glPixelStorei(GL_UNPACK_ALIGNMENT, 1);
    glTexSubImage2D(GL_TEXTURE_2D, 0, 0, rows.First, texture.Size().x, rows.Count, layout.Channels, layout.Numbers,
                    &texture.Bytes()[static_cast<size_t>(rows.First) * rowBytes]);
    copy.Version = texture.Version();
    copy.HasMipmaps = false;
}

GLuint CardTextures::BindWhite() {
    const bool isNew = !white_;
    if (isNew) white_ = Make<GraphicsTexture>(glGenTextures);
    glBindTexture(GL_TEXTURE_2D, white_);
    if (isNew) {
        constexpr uint32_t Pixel = ~0u;
        glTexImage2D(GL_TEXTURE_2D, 0, GL_RGBA8, 1, 1, 0, GL_RGBA, GL_UNSIGNED_BYTE, &Pixel);
        // The default filter expects mipmaps, and without them the texture would be incomplete and
        // not read as white.
        SetSampling(TextureFilter::Nearest, /*repeats=*/true);
    }
    return white_;
}

void CardTextures::ForgetTheDead() {
    std::erase_if(copies_, [](const auto& copy) { return copy.first.expired(); });
}

// Counts the largest levels, without mipmaps or the white pixel.
size_t CardTextures::Bytes() const {
    size_t bytes = 0;
    for (const auto& [identity, copy] : copies_) bytes += copy.Bytes;
    return bytes;
}

}  // namespace engine
