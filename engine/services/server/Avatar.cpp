/*
 * Draws a picture from the SHA-256 of an id, so the same id gives the same picture each time.
 */
#include "engine/services/server/Avatar.h"

#include "engine/hosting/Secrets.h"
#include "engine/render/Picture.h"

namespace engine {

std::string AvatarPng(std::string_view id) {
    // Five cells of 12 pixels take 60 of 96, which leaves a margin of 18.
    constexpr int Size = 96, Cells = 5, Cell = 12, Margin = (Size - Cells * Cell) / 2;
    // Alpha, blue, green, red.
    constexpr uint32_t Grounds[] = {0xFF5B6BE0, 0xFF3A94E0, 0xFF6BA84F, 0xFFA6A02F, 0xFFD9864A, 0xFFCF6B8E, 0xFF9A62C9};
    constexpr uint32_t Ink = 0xFFF2F6F8;

    const std::string hash = Secrets::Sha256(id);
    Picture picture(Size, Size, {});
    std::ranges::fill(picture.Pixels(), Grounds[static_cast<uint8_t>(hash.back()) % std::size(Grounds)]);
    for (int y = 0; y < Cells * Cell; ++y) {
        for (int x = 0; x < Cells * Cell; ++x) {
            // The distance from the middle column mirrors the pattern: x / Cell of 0 and 4 both
            // give 2. The index thus ends at 14, clear of the last byte, which picks the ground.
            const int column = std::abs(x / Cell - Cells / 2), row = y / Cell;
            if (hash[column * Cells + row] & 1) picture.Pixels()[(Margin + y) * Size + Margin + x] = Ink;
        }
    }
    return picture.Png();
}

}  // namespace engine
