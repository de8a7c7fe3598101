/*
 * Plays the city's sounds in a running scene and checks on the audio player what is heard, and on
 * the entity world what is left over. A sound is asked for either by an event in the
 * SoundEventQueue or by an entity that is copied from the template of its SoundType and given an
 * id. Both are taken up by later frames, which is why a Run stands between a request and its
 * check. The last test loads no scene and calls a BuiltInSoundService directly.
 */
#include "SoundScene.h"
#include "city/core/HashMapHelper.h"
#include "city/core/Trackers.h"
#include "city/pedestrians/Components.h"
#include "city/sound/BuiltInSoundService.h"
#include "city/sound/entities/SoundEventPlaybackSystem.h"

#include <malloc.h>

namespace city {
namespace {

struct Sounds : SoundScene {
    // Copied when the fixture is made, so these stay the original ids even if a test changes the
    // assets afterwards.
    const int horn = SoundNamed("Horn").Id, crash = SoundNamed("Crash").Id;

    const SoundEventQueue& Queue() const { return Entities().Single<SoundEventQueue>(); }
    Entity Template(SoundType type) const { return SoundExtension::GetSoundQuery(Entities(), type).Template(); }
    Entity Thing(const Vec3& position) const { return Entities().Create(LocalTransform{.Position = position}, LocalToWorld()); }
    // Needs a loaded scene, since the templates come with it. The copy brings along the components
    // of its type, and a test then sets their values.
    Entity Make(SoundType type, int id) const {
        const Entity sound = Entities().Copy(Template(type));
        Entities().Set(sound, SoundComponent{id});
        return sound;
    }
};

// The events are queued before there is a scene and must wait for it. NoSound is passed over
// without a gap in the order.
TEST_F(Sounds, TheQueuePlaysInOrderWhatWasRaisedEvenBeforeTheStart) {
    Queue().PlayOneShot(crash, {1, 0, 0});
    Queue().PlayOneShot(NoSound, {2, 0, 0});
    Queue().PlayOneShot(crash, {3, 0, 0}, 0.5f);
    // Pushed by hand with a delay of 9 s and another type, yet it is heard within the first 0.1 s:
    // the queue uses neither for this sound.
    Queue().EventQueue->push_back(
        {.Id = crash, .Position = {4, 0, 0}, .Volume = 0.25f, .Delay = 9, .SoundType = SoundType::Tracking});
    game.Load();
    Run(0.1);
    // Goes past the queue: no frame runs between this call and the check, and the sound is already
    // there.
    SoundManager::Instance()->PlayOneShot(&SoundNamed("Crash"), {5, 0, 0});

    std::vector<Vec3> heard;
    // The vector is only a handy triple here: x of the place, volume and pitch. The first event
    // gives {1, 1, 1}.
    for (const AudioInstanceState& sound : Playing("Crash")) heard.emplace_back(sound.Place->x, sound.Volume, sound.Pitch);
    EXPECT_EQ(heard, (std::vector<Vec3>{{1, 1, 1}, {3, 0.5f, 1}, {4, 0.25f, 1}, {5, 1, 1}}));
    EXPECT_EQ(CountSoundEntities(), 0);
    Run(2);
    EXPECT_EQ(audio.LivingCount(), 0);
}

TEST_F(Sounds, ALevelCanSetItselfUp) {
    change = [](SceneObject& sound) {
        // Removes the initializer that the fixture has pushed last, so that only the one added
        // next can set the level up.
        sound.Parent()->GetInChildren<SimulationBootstrap>(/*includeInactive=*/true)->initializers.pop_back();
        sound.Add<SoundLevelInitializerSelf>();
    };
    game.Load();
    Queue().PlayOneShot(crash, {1, 0, 0});
    Run(0.1);
    EXPECT_EQ(Playing("Crash").size(), 1);
}

// Each case raises 4000 events, 2000 by PlayOneShot and 2000 pushed by hand, and runs frames after
// each half. One line in total thus means neither one per event nor one per batch. Where 2000 are
// played, one of the two kinds still finds its way. The case with sound off comes last because
// level stays changed after it.
TEST_F(Sounds, WhatNobodyCanPlayIsDroppedWithOneLine) {
    const struct {
        const char* Name;
        std::function<void()> Prepare;
        int Lines, Played;
    } cases[] = {
        {"no level", [] {}, 1, 0},
        {"no template", [&] { Start(), Entities().Destroy(Template(SoundType::OneShot)); }, 1, 2000},
        {"no player", [&] { Start(), World::Default().FindSystem<SoundEventPlaybackSystem>()->Initialize(nullptr); }, 1, 2000},
        {"the scene has gone", [&] { game.stage.UnloadScene(Start()), Run(0.1); }, 0, 0},
        {"sound off", [&] { level.hasSounds = false, Start(); }, 0, 0},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.Name);
        World::CreateDefault();
        one.Prepare();
        // Made after Prepare, so that lines logged while the scene starts are not counted.
        const LogCapture log;
        for (int i = 0; i < 2000; ++i) {
            Queue().PlayOneShot(crash, Up);
            Queue().EventQueue->push_back({.Id = crash});
            if (i % 1000 == 999) Run(0.04);
        }
        EXPECT_TRUE(Queue().EventQueue->empty());
        EXPECT_EQ(std::ssize(log.Lines()), one.Lines);
        EXPECT_EQ(audio.LivingCount(), one.Played);
        // Ends the crashes that still play, or they would be counted in the next case.
        for (const auto& scene : game.stage.Scenes()) game.stage.UnloadScene(*scene);
        Run(0.02);
    }
}

// Two of the ways create the entity at once, the other two record it in a command buffer that is
// carried out at a later point of the frame. The outcome must be the same: the sound follows the
// thing one frame after it moves, and both sound and entity are gone two frames after it is
// destroyed.
TEST_F(Sounds, ASoundIsWhereItsEntityIsAndGoesWithIt) {
    Start();
    const auto later = [&]() -> CommandBuffer& { return World::Default().Commands(CommandPoint::BeginSimulation); };
    const std::function<void(Entity)> ways[] = {
        [&](Entity thing) { SoundExtension::CreateTrackedSoundEntity(Entities(), horn, thing); },
        [&](Entity thing) { SoundExtension::CreateChildSoundEntity(Entities(), horn, thing); },
        [&](Entity thing) { SoundExtension::CreateTrackedSoundEntity(later(), Template(SoundType::Tracking), horn, thing); },
        [&](Entity thing) { SoundExtension::CreateSoundEntity(later(), {}, Template(SoundType::Default), horn, thing); },
    };
    for (const auto& make : ways) {
        // The index of the way, 0 to 3. It works only because make is a reference into the array.
        SCOPED_TRACE(&make - ways);
        const Entity thing = Thing({5, 0, 7});
        make(thing);
        Run(0.04);
        EXPECT_EQ(Playing("Horn").at(0).Place, Vec3(5, 0, 7));
        Entities().Edit<LocalTransform>(thing).Position.x = 9;
        Run(0.02);
        EXPECT_EQ(Playing("Horn").at(0).Place, Vec3(9, 0, 7));
        Entities().Destroy(thing);
        Run(0.04);
        EXPECT_EQ(audio.LivingCount() + CountSoundEntities(), 0);
    }
}

// The crash is due at 1 s and the horn ends at 1.5 s. The checks fall at 0.96 s, before both; at
// 1.46 s, between them; and at 1.58 s, after both.
TEST_F(Sounds, ADelayedSoundWaitsAndALoopLastsItsDuration) {
    Start();
    Entities().Add(Make(SoundType::OneShot, crash), SoundDelayData{.Duration = 1});
    const Entity loop = Make(SoundType::TrackingAndLoop, horn);
    Entities().Set(loop, TrackSoundComponent{Thing(Up)});
    Entities().Set(loop, LoopSoundData{.Duration = 1.5f});
    Run(0.96);
    EXPECT_EQ(Playing("Crash").size(), 0);
    Run(0.5);
    EXPECT_EQ(Playing("Crash").size(), 1);
    EXPECT_EQ(Playing("Horn").size(), 1);
    Run(0.12);
    EXPECT_EQ(Playing("Crash").size(), 1) << "it plays to its end without its entity";
    EXPECT_EQ(Playing("Horn").size(), 0);
    EXPECT_EQ(CountSoundEntities(), 0);
}

TEST_F(Sounds, RequestsAndValuesReachTheSoundOnce) {
    Start();
    const Entity sound = SoundExtension::CreateSoundEntity(Entities(), horn, 0.3f);
    Run(0.1);
    EXPECT_EQ(Playing("Horn").at(0).Volume, 0.3f);
    EXPECT_EQ(Playing("Horn").at(0).Pitch, 1);

    // Forgets the calls of the first start, so that the counts below cover only what follows.
    calls.clear();
    // The same values are written in five frames. The volume is 0.3 already and causes no call;
    // the pitch goes from 1 to 2 and causes a single one.
    for (int frame = 0; frame < 5; ++frame) Entities().Set(sound, SoundVolume{0.3f, 2}), Run(0.02);
    EXPECT_EQ(CountCalls(AudioCall::SetVolume), 0);
    EXPECT_EQ(CountCalls(AudioCall::SetPitch), 1);

    using enum SoundEventType;
    // Each request builds on the state left by the one before. Default must leave the playing horn
    // alone, which the count of one Start confirms: only Play has started it. The 0.2 s also give
    // the fade-out time to end.
    for (const auto& [request, playing] : {std::pair{Stop, 0u}, {Play, 1u}, {Default, 1u}, {StopFadeout, 0u}}) {
        SoundEventExtension::SetEvent(Entities().Edit<SoundEventComponent>(sound), request);
        Run(0.2);
        EXPECT_EQ(Playing("Horn").size(), playing);
    }
    EXPECT_EQ(CountCalls(AudioCall::Start), 1);
}

// Three entities share the number 999 and the queue uses 998, so two lines mean one for each
// number, not one for each use. The two plain sounds are removed, while the crowd entity stays
// although it cannot play.
TEST_F(Sounds, AnUnknownNumberCostsOneLine) {
    Start();
    const LogCapture log;
    Make(SoundType::Default, 999);
    Make(SoundType::OneShot, 999);
    const Entity crowd = Entities().Create(SoundComponent{999}, CrowdSoundData());
    Queue().PlayOneShot(998, Up);
    Run(1);
    EXPECT_EQ(log.Lines().size(), 2);
    EXPECT_TRUE(log.Contains("OmbrelSoundService. Sound id 998 doesn't exist."));
    EXPECT_EQ(CountSoundEntities(), 1);
    EXPECT_TRUE(Entities().Exists(crowd));
}

TEST_F(Sounds, AFaultyListIsNamedAndTheRestPlays) {
    // The faults must be in the assets before Start, which is when they are reported. Horn has id
    // 5, so DoorIn now claims a number that is taken, and Horn is the one that keeps it.
    SoundNamed("DoorIn").Id = horn;
    SoundNamed("Crash").Name = "Sounds/Nothing";
    SoundNamed("Horn").Parameters = {{.Name = "Anger"}};
    const LogCapture log;
    Start();
    for (const char* line : {"Event 'Sounds/DoorIn' id 5 id duplication found", "Sound Sounds/DoorIn Duplicate id 5",
                             "Event Sounds/Nothing not found", "Event Sounds/Horn parameter Anger not found"})
        EXPECT_TRUE(log.Contains(line)) << line;
    // Sets a value for the parameter that was not found; the horn must play regardless. The crash
    // is asked for both as an entity and through the queue, and neither may leave a living sound.
    Entities().AddBuffer<FloatParameter>(Make(SoundType::Default, horn)).Add({.Value = 1});
    Make(SoundType::Default, crash);
    Queue().PlayOneShot(crash, Up);
    Run(0.1);
    EXPECT_EQ(Playing("Horn").size(), 1);
    EXPECT_EQ(audio.LivingCount(), 1);
}

TEST_F(Sounds, AReloadedSceneLeavesNoSoundBehindAndStartsSilent) {
    // Otherwise the growing list of calls would count as memory that the scenes leave behind.
    audio.TraceTo(nullptr);
    size_t memory = 0;
    for (int load = 0; load < 100; ++load) {
        World::CreateDefault();
        ASSERT_EQ(audio.LivingCount(), 0);
        Scene& scene = game.Load();
        Run(0.04);
        // Made while the level is still starting: these horns exist, but the output stays off
        // until the progress reaches 1.
        for (int i = 0; i < 25; ++i) Make(SoundType::Default, horn);
        for (; game.bootstrap->Progress() < 1; Run(0.02)) ASSERT_FALSE(audio.IsOutputOn());
        ASSERT_TRUE(audio.IsOutputOn());
        for (int i = 0; i < 25; ++i) Queue().PlayOneShot(crash, Up);
        Run(0.02);
        // The 25 horns from before the start and the 25 crashes queued after it.
        ASSERT_EQ(Playing("").size(), 50);
        game.stage.UnloadScene(scene);
        game.stage.EndFrame();
        // The first 20 loads may fill caches that stay. The 80 after them may add less than 20,000
        // bytes together, about 250 a load, so even a small leak in each one shows.
        if (load == 19) memory = mallinfo2().uordblks;
    }
    EXPECT_LT(mallinfo2().uordblks, memory + 20'000);
}

// Unlike the test above, this one makes no new world between the scenes, so the unloading itself
// has to remove the sounds.
TEST_F(Sounds, ASceneTakesItsSoundsOutOfAWorldThatStays) {
    Scene& scene = Start();
    Make(SoundType::Default, horn);
    Queue().PlayOneShot(crash, Up);
    Run(0.1);
    game.stage.UnloadScene(scene);
    Run(0.04);
    EXPECT_EQ(audio.LivingCount(), 0);

    level.hasSounds = false;
    Start();
    Make(SoundType::Default, horn);
    Run(0.1);
    EXPECT_EQ(audio.LivingCount(), 0) << "the next level is a silent one";
    EXPECT_FALSE(audio.IsOutputOn()) << "also for sirens, which no service plays";
}

// The output is switched off during the start and back on at its end. Here that end never comes,
// so leaving the scene has to switch it on.
TEST_F(Sounds, ASceneThatIsLeftWhileItStartsDoesNotLeaveTheGameMute) {
    Scene& scene = game.Load();
    Run(0.04);
    ASSERT_FALSE(audio.IsOutputOn());
    game.stage.UnloadScene(scene);
    Run(0.02);
    EXPECT_TRUE(audio.IsOutputOn());
}

TEST_F(Sounds, TheCrowdMurmursByThePeopleAroundThePlayer) {
    Ref<CrowdSoundAuthoring> crowd;
    change = [&](SceneObject& sound) {
        crowd = sound.Add<CrowdSoundAuthoring>();
        crowd->soundLevelConfigHolder = sound.Get<SoundLevelConfigHolder>();
        crowd->crowdSoundData = SoundNamed("Crowd");
    };
    Start();
    crowd->Initialize(/*recreateOnStart=*/true);
    PeopleGrid people;
    // The entity holds only a pointer, so filing other people in the grid is enough to change what
    // the next frames see.
    Entities().Create(NpcHashMap{.NpcMultiHashMap = &people});
    const Entity player = Entities().Create(PlayerTag(), LocalTransform());

    // The same 30 people give 0.36 at the player's height, half of that with the player 27.5 below
    // and nothing with the player 40 above. Even at volume 0 the murmur goes on playing, so it
    // need not be started again.
    const struct {
        int Close, Around;
        float Height, Volume;
    } cases[] = {{10, 20, 0, 0.36f}, {10, 20, -27.5f, 0.18f}, {10, 20, 40, 0},
                 {0, 3, 0, 0.02f},   {0, 5, 0, 0.05f},        {90, 0, 0, 1}};
    for (const auto& one : cases) {
        std::vector<NpcHashEntityComponent> standing(one.Close, {.Position{5, 0, 5}});
        standing.insert(standing.end(), one.Around, {.Position{15, 0, 5}});
        people.File(standing);
        Entities().Edit<LocalTransform>(player).Position = {5, one.Height, 5};
        // Long enough for the volume to settle at its new value before it is compared.
        Run(5);
        ASSERT_EQ(Playing("Crowd").size(), 1);
        EXPECT_NEAR(Playing("Crowd")[0].Volume, one.Volume, 1e-3);
        EXPECT_FALSE(Playing("Crowd")[0].Place);
    }

    crowd->crowdSoundData = nullptr;
    crowd->UpdateConfig();
    Run(0.1);
    EXPECT_EQ(Entities().Get<SoundComponent>(crowd->ConfigEntity).Id, NoSound);
    EXPECT_EQ(audio.LivingCount(), 0);
}

TEST_F(Sounds, TheBuiltInServicePlaysClipsOnPooledSources) {
    SceneObject& object = game.stage.Create("Sounds");
    auto& service = object.Add<BuiltInSoundService>();
    // One factory serves both purposes, so one-shots and other sounds draw on the same pool.
    service.builtInSoundFactory = service.oneShotSoundFactory = object.Add<BuiltInSoundFactory>();
    SceneObject& prefab = game.stage.CreateTemplate("Source");
    prefab.Add<AudioSource>();
    service.builtInSoundFactory->prefab = prefab.Add<AudioSourceBehaviour>();
    EXPECT_TRUE(service.builtInSoundFactory->Get()) << "the pool is made when it is first asked";
    service.soundDataContainer = Assets::Load<SoundDataContainer>("City/AllSounds");
    SoundNamed("Crash").AudioClip = Assets::Load<AudioClip>("Sounds/Crash");
    SoundNamed("Crash").ClipVolume = 0.8f;
    SoundNamed("Horn").randomSound = SoundNamed("Horn").Loop = true;
    service.Initialize();

    service.PlayOneShot(crash, {1, 2, 3}, 0.5f);
    Run(1);
    EXPECT_FLOAT_EQ(Playing("Crash").at(0).Volume, 0.072f);
    EXPECT_EQ(Playing("Crash").at(0).Place, Vec3(1, 2, 3));
    Run(0.6);
    EXPECT_EQ(game.stage.FindAll<AudioSourceBehaviour>().size(), 1) << "the one-shot is back in its pool";
    {
        const LogCapture log;
        EXPECT_FALSE(service.GetSound(999, /*autoPlay=*/true));
        // Horn has no clip yet, so the request gives null and a line in the log. The same request
        // succeeds below, once Multiclips holds a clip.
        EXPECT_FALSE(service.GetSound(horn, /*autoPlay=*/true));
        EXPECT_TRUE(log.Contains("AudioSourceBehaviour. Sound 'Horn' clip is null."));
    }

    SoundNamed("Horn").Multiclips = {Assets::Load<AudioClip>("Sounds/Horn")};
    service.Mute();
    AudioSourceBehaviour* live = service.GetSound(horn, /*autoPlay=*/true);
    // Loop keeps the horn alive for these 3 s. It runs on at volume 0 while muted, and the later
    // changes of volume reach the source that is already playing.
    Run(3);
    EXPECT_EQ(Playing("Horn").at(0).Volume, 0);
    service.Unmute();
    service.ChangeVolume(0.5f);
    Run(0.02);
    EXPECT_FLOAT_EQ(Playing("Horn").at(0).Volume, 0.5f * 0.6f);
    // Switching the object off ends its sound at once, without another frame.
    live->Owner().SetActive(false);
    EXPECT_EQ(audio.LivingCount(), 0);
}

}  // namespace
}  // namespace city
