#pragma once

namespace city {

// What makes the city's sounds heard.
class ISoundService {
public:
    virtual ~ISoundService() = default;
    virtual void Initialize() = 0;  // once for each level, before anything sounds
    virtual void Mute() = 0;
    virtual void Unmute() = 0;
};

}  // namespace city
