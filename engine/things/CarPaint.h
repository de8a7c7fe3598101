#pragma once

#include "engine/render/Mesh.h"

namespace engine {

// For a car that nobody told its colour: one that people buy, by any number that stays with the car.
inline Color UsualPaint(MeshId model, uint32_t number) {
    constexpr Color Bought[] = {Rgb(0xE4E4E0), Rgb(0xE4E4E0), Rgb(0x26292D), Rgb(0x3B3F45), Rgb(0xA9AEB3),
                                Rgb(0xA9AEB3), Rgb(0x8F1D22), Rgb(0xC23B2E), Rgb(0x24487E), Rgb(0x3F78B5),
                                Rgb(0x2C5E48), Rgb(0xC9B48A), Rgb(0x7A4B2C)};
    if (model == MeshNamed("Taxi")) return Rgb(0xF2C230);
    if (model == MeshNamed("Bus")) return Rgb(0xC8402E);
    if (model == MeshNamed("Locomotive") || model == MeshNamed("Wagon")) return Rgb(0xB5262B);
    return Bought[number * 2654435761u / 256 % std::size(Bought)];
}

}  // namespace engine
