#pragma once

#include "engine/base/Screen.h"
#include "engine/render/QuadList.h"
#include "engine/ui/OnScreen.h"
#include "engine/ui/Theme.h"
#include "tests/engine/net/TestNetwork.h"

namespace engine {

// How much red there is around the peer's picture, as after a hit.
inline float RedAtTheRim(TestPeer& peer) {
    return peer.Do([] {
        const Color bad = ui::Theme::Current().bad;
        const float width = static_cast<float>(Screen::Size().x);
        float red = 0;
        for (const Quad& quad : ui::Painted().Quads()) {
            const bool isRim = glm::length(quad.Place.X) > width - 1 && glm::length(quad.Place.Y) < width / 10;
            if (isRim && quad.Tint.R == bad.R && quad.Tint.G == bad.G) red += quad.Tint.A;
        }
        return red;
    });
}

}  // namespace engine
