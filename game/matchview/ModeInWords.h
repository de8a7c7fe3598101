#pragma once

namespace game {

class MPMaster;

// How players are told what a mode is about.
struct ModeInWords {
    const char *Icon, *Goal;
    static ModeInWords Of(const MPMaster* mode);
};

}  // namespace game
