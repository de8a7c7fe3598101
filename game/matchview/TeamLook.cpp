#include "game/matchview/TeamLook.h"

#include "engine/scene/Tween.h"
#include "engine/ui/Elements.h"
#include "game/match/MPTeamManager.h"

#include <fmt/format.h>

namespace game::TeamLook {

Color Readable(const Color& color) {
    constexpr float Darkest = 0.5f;
    const float luminance = 0.2126f * color.R + 0.7152f * color.G + 0.0722f * color.B;
    return luminance < Darkest ? Lerp(color, Color{1, 1, 1, color.A}, (Darkest - luminance) / (1 - luminance)) : color;
}

Color OfTeam(int teamNumber) {
    return teamNumber > 0 && MPTeamManager::Find(teamNumber) ? Readable(MPTeamManager::GetTeamColor(teamNumber))
                                                             : Color{1, 1, 1, 1};
}

std::string Marked(std::string_view text, const Color& color) {
    const auto byte = [](float channel) { return std::lround(std::clamp(channel, 0.0f, 1.0f) * 255); };
    return fmt::format("<color=#{:02X}{:02X}{:02X}>{}</color>", byte(color.R), byte(color.G), byte(color.B),
                       ui::Harmless(text));
}

}  // namespace game::TeamLook
