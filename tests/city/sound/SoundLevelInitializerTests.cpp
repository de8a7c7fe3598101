/*
 * Records the calls that a SoundLevelInitializer makes on the bound sound service as one string,
 * so that a comparison checks both which calls come and in what order.
 */
#include "city/sound/SoundLevelInitializer.h"

#include "engine/scene/Injection.h"
#include "engine/scene/Stage.h"

#include <gtest/gtest.h>

namespace city {

struct NotingSoundService : ISoundService {
    std::string Heard;
    void Initialize() override { Heard += "initialize "; }
    void Mute() override { Heard += "mute "; }
    void Unmute() override { Heard += "unmute "; }
};

TEST(SoundLevelInitializer, ALevelStartsSilent) {
    // A silent level is muted like the other, but its service is never initialized and never
    // unmuted, so it stays silent.
    const std::pair<bool, const char*> cases[] = {{true, "mute initialize unmute "}, {false, "mute "}};
    for (const auto& [hasSounds, heard] : cases) {
        Stage stage;
        NotingSoundService service;
        SoundLevelConfig config;
        config.hasSounds = hasSounds;
        stage.GetServices().Bind<ISoundService>(service);
        stage.GetServices().Bind<SoundLevelConfig>(config);
        auto& initializer = stage.Create("Sounds").Add<SoundLevelInitializer>();
        initializer.PreInitialize();
        initializer.Initialize();
        initializer.LateInitialize();
        EXPECT_EQ(service.Heard, heard);
    }
}

}  // namespace city
