/*
 * Plays synthesized tones through the audio player and checks both its books and the wave that
 * comes out. Tests create an event, start instances of it and let the stage run at 60 frames a
 * second; volume, pitch and time are then asked of the player, while Heard measures level and
 * frequency between two moments of the output. Tones that rise from one frequency to another serve
 * as clocks, as the frequency heard tells how far the sound has come.
 */
#include "Heard.h"
#include "engine/audio/AudioRecording.h"
#include "engine/audio/AudioSource.h"
#include "engine/base/Log.h"
#include "engine/base/Peer.h"
#include "engine/scene/Stage.h"
#include "engine/storage/Preferences.h"

#include <gtest/gtest.h>

#include <filesystem>

namespace engine {
namespace {

// The order of the members counts: the scope needs the peer, and the player is fetched only once
// the stage exists.
struct Audio : testing::Test {
    Peer peer{"player"};
    Peer::Scope as{peer};
    Stage stage;
    AudioPlayer& audio = AudioPlayer::Current();

    // Gives a reference to an asset, so its address may be kept or handed to a source. Two
    // frequencies make a tone that glides evenly from the first to the second over its length.
    static AudioEvent& Tone(float seconds, std::vector<float> frequency = {200}, bool loop = false) {
        auto& event = Assets::Create<AudioEvent>("Tone");
        event.Seconds = seconds;
        event.Loop = loop;
        event.Layers = {{.Frequency = std::move(frequency), .Attack = 0.01f}};
        return event;
    }
    AudioInstance Play(const AudioEvent& event, float volume = 1) {
        const AudioInstance instance = audio.Create(event.Description());
        // Set before the start, so not even the first samples are too loud.
        audio.SetVolume(instance, volume);
        audio.Start(instance);
        return instance;
    }
    // Find() gives null for an instance that is gone, which counts as not playing.
    bool Plays(AudioInstance instance) const { return audio.Find(instance) && audio.Find(instance)->IsPlaying; }
    void Run(float seconds) {
        for (int frame = 0; frame < std::lround(seconds * 60); ++frame) stage.Frame();
    }
};

TEST_F(Audio, ASoundLastsItsTimeOfTheGameAtAnySpeed) {
    for (const float scale : {1.0f, 0.25f, 4.0f}) {
        stage.Time.Scale = scale;
        const AudioInstance instance = Play(Tone(2));
        // Releasing does not cut it off: the instance plays to its end and then vanishes, which
        // ends the loop below.
        audio.Release(instance);
        int frames = 0;
        for (; audio.Find(instance); ++frames) stage.Frame();
        // 2 s are 120 frames at normal speed, 480 at a quarter and 30 at four times the speed.
        EXPECT_EQ(frames, 120 / scale);
    }
    EXPECT_EQ(audio.LivingCount(), 0);
}

TEST_F(Audio, AnInstanceIsStartedStoppedAndReleased) {
    AudioEvent& event = Tone(1, {200}, /*loop=*/true);
    event.FadeOut = 0.5f;
    const AudioInstance instance = audio.Create(event.Description());
    Run(0.5f);
    EXPECT_EQ(audio.HeardVolume(instance), 0);
    audio.Start(instance);
    Run(2.5f);
    // 2.5 s into a loop of 1 s is the middle of its third pass. The half second before the start
    // does not count.
    EXPECT_NEAR(audio.Find(instance)->Time, 0.5, 1e-4);
    audio.Start(instance);
    EXPECT_EQ(audio.Find(instance)->Time, 0);

    audio.FadeOut(instance);
    Run(0.25f);
    EXPECT_NEAR(audio.HeardVolume(instance), 0.5, 1e-3);
    Run(0.25f);
    EXPECT_FALSE(Plays(instance));
    audio.Release(instance);
    EXPECT_FALSE(audio.Find(instance));

    const AudioInstance next = Play(event);
    // The old handle must not reach the new sound, though both use the same slot.
    audio.Stop(instance);  // its slot is the next one's now
    audio.Release(next);
    Run(1);
    EXPECT_TRUE(Plays(next));
    // 1.6 s in all leave room for the pass of 1 s and the fade of 0.5 s.
    Run(0.6f);
    EXPECT_EQ(audio.LivingCount(), 0) << "a loop that nobody holds must end";
}

TEST_F(Audio, IgnoresUnknownEventsAndValuesThatAreNoNumbers) {
    for (const char* path : {"Sounds/Nothing", "", "../README"}) {
        const AudioEventDescription event = audio.FindEvent(path);
        EXPECT_FALSE(event || event.FindParameter("Load"));
        // An event that was not found gives an instance that does not exist. Each call on it must
        // do nothing, and none may leave a sound behind.
        const AudioInstance none = audio.Create(event);
        audio.Start(none);
        audio.SetParameter(none, 0, 1);
        audio.Release(none);
    }
    EXPECT_EQ(audio.LivingCount(), 0);

    const AudioInstance instance = Play(Tone(1));
    audio.SetVolume(instance, NAN);
    audio.SetPitch(instance, INFINITY);
    audio.SetPlace(instance, Vec3(NAN, 0, 0));
    // The event has no parameters, so there is no index 3.
    audio.SetParameter(instance, 3, 1);
    EXPECT_EQ(audio.HeardVolume(instance), 1);
    EXPECT_EQ(audio.HeardPitch(instance), 1);
}

TEST_F(Audio, ParametersMoveVolumeAndPitchAtTheirOwnPace) {
    AudioEvent& event = Tone(10);
    event.Parameters = {{.Name = "Size", .Volume = {1, 0.2f}}, {.Name = "Haste", .Range = {0, 10}, .Pitch = {1, 3}, .Pace = 5}};
    const int haste = event.Description().FindParameter("Haste").value();
    const AudioInstance instance = audio.Create(event.Description());
    // Before the start a value holds at once, without its pace; hence the pitch of 3 right away.
    audio.SetParameter(instance, haste, 10);
    audio.Start(instance);
    EXPECT_EQ(audio.HeardPitch(instance), 3);
    // Below the range, so it aims for 0. At a pace of 5 a second the value is 5 after one second,
    // which is pitch 2, and 0 after two.
    audio.SetParameter(instance, haste, -7);
    audio.SetParameter(instance, 0, 0.5f);
    // Size has no pace and jumps: halfway from 1 to 0.2 is 0.6.
    EXPECT_FLOAT_EQ(audio.HeardVolume(instance), 0.6f);
    Run(1);
    EXPECT_NEAR(audio.HeardPitch(instance), 2, 1e-3);
    Run(2);
    EXPECT_EQ(audio.HeardPitch(instance), 1);
}

TEST_F(Audio, ASoundWithoutAVoiceKeepsTimeAndComesInAtTheRightPoint) {
    const Heard heard;
    AudioEvent& hum = Tone(1, {1000}, /*loop=*/true);
    std::vector<AudioInstance> louder;
    // Each hum is a little louder than the rising tone, so together they keep it from all 64
    // voices.
    for (int i = 0; i < 1000; ++i) louder.push_back(Play(hum, 0.011f));
    Play(Tone(2, {100, 500}), 0.01f);
    Run(1);
    EXPECT_EQ(audio.VoiceCount(), 64);
    for (const AudioInstance instance : louder) audio.Stop(instance);
    Run(1);
    // 1.5 s into its 2 s the tone has reached 100 + 400 * 0.75 = 400 Hz. Had it begun only when it
    // got a voice, it would be at 200 Hz.
    EXPECT_NEAR(heard.Tone(1.45, 1.55, 100, 500), 400, 3);
}

TEST_F(Audio, OfTooManySoundsTheLoudestAreHeard) {
    const Heard heard;
    const AudioEvent& hum = Tone(1, {1000}, /*loop=*/true);
    for (int i = 0; i < 100; ++i) Play(hum, 0.004f);
    Run(0.5f);
    Play(Tone(1), 0.8f);
    Run(0.5f);
    EXPECT_EQ(audio.VoiceCount(), 64);
    // All voices were taken by hums of 1000 Hz, so one of them had to give way.
    EXPECT_EQ(heard.Tone(0.7, 0.9, 100, 1100), 200) << "it came last";
}

TEST_F(Audio, EventsGoOnWhileTheOutputIsOffAndWaitWhileTheGameIsPaused) {
    const Heard heard;
    audio.SwitchOutput(false);
    Play(Tone(2, {100, 500}));
    Run(0.5f);
    audio.SwitchOutput(true);
    Run(0.5f);
    stage.Time.Scale = 0;
    Run(0.5f);
    stage.Time.Scale = 1;
    Run(1);
    // Silent while switched off and while paused. The second span starts 0.1 s late to let the
    // sound die away.
    EXPECT_EQ(heard.Level(0, 0.5) + heard.Level(1.1, 1.5), 0);
    // 0.75 s into the tone it is at 100 + 400 * 0.375 = 250 Hz, so the half second without output
    // did count.
    EXPECT_NEAR(heard.Tone(0.7, 0.8, 100, 500), 250, 3);
    // The pause took 0.5 s, so 2 s after the start the tone is only 1.5 s old: 400 Hz.
    EXPECT_NEAR(heard.Tone(1.95, 2.05, 100, 500), 400, 3);
}

TEST_F(Audio, MusicAndTheInterfaceKeepRealTime) {
    AudioSource& source = stage.Create("Menu").Add<AudioSource>();
    source.positional = false;
    for (const float scale : {0.0f, 0.25f}) {
        // A new one for each round, so the times below count from here.
        const Heard heard;
        stage.Time.Scale = scale;
        source.PlayOneShot(&Tone(1));
        Run(0.9f);
        EXPECT_GT(heard.Level(0.5, 0.9), 0.1);
        // Slowed down with the game, the tone would be lower than 200 Hz.
        EXPECT_EQ(heard.Tone(0.5, 0.9, 40, 250), 200);
        Run(0.2f);
        EXPECT_FALSE(source.IsPlaying());
    }
}

// Slow waves change by little from sample to sample, so any cut would stand out.
TEST_F(Audio, TheWaveNeitherJumpsNorClipsHoweverSoundsComeAndGo) {
    for (const float frame : {1 / 240.0f, 1 / 60.0f, 0.1f}) {
        const Heard heard;
        const AudioEvent* events[] = {&Tone(0.3f, {47}), &Tone(0.37f, {31}, /*loop=*/true)};
        RandomGenerator random(7);
        std::vector<AudioInstance> instances;
        for (int i = 0; i < 200; ++i) instances.push_back(audio.Create(events[i % 2]->Description()));
        for (float time = 0; time < 2; time += frame) {
            for (const AudioInstance instance : instances) {
                // Divided by the frame time, the chances hold for a second and not for a frame:
                // about 2 starts, 0.5 stops and 1.5 moves for each instance, however long the
                // frames are.
                const float lot = random.NextFloat() / frame;
                if (lot < 2) audio.Start(instance);
                else if (lot < 2.5f) audio.Stop(instance);
                else if (lot < 4) audio.SetPlace(instance, Vec3(random.NextFloat(-9, 9), 0, random.NextFloat(-9, 9)));
            }
            stage.Frame(frame);
        }
        for (const AudioInstance instance : instances) audio.Release(instance);
        // Half of the instances loop; they must not sound on into the next round.
        audio.StopReleased();
        // Loud enough to show that many sounds did overlap, or the two limits below would mean
        // little.
        EXPECT_GT(heard.Peak(), 0.5);
        EXPECT_LT(heard.Peak(), 0.99);
        EXPECT_LT(heard.LargestStep(), 0.03) << frame;
    }
}

TEST_F(Audio, ThePlayerTurnsAllOfItDown) {
    const auto level = [&](float volume) {
        Preferences::SetFloat("MasterVolume", volume);
        const Heard heard;
        audio.Release(Play(Tone(1)));
        Run(1);
        return heard.Level(0.3, 0.7);
    };
    EXPECT_NEAR(level(0.5f), level(1) / 2, 0.01);
    EXPECT_EQ(level(0), 0);
}

TEST_F(Audio, ARecordingHasExactlyTheSamplesOfItsTime) {
    // The process number keeps test runs at the same time from writing to one file.
    const std::string path = testing::TempDir() + "AudioRecording" + std::to_string(getpid()) + ".wav";
    AudioRecording recording(path);
    Run(3);
    EXPECT_TRUE(recording.Finish());
    // A header of 44 bytes, then 4 bytes for each moment sampled.
    EXPECT_EQ(std::filesystem::file_size(path), 44 + 3 * 4 * SampleRate);
    std::filesystem::remove(path);
    EXPECT_THROW(AudioRecording("no/such/folder.wav"), std::runtime_error);

    const LogCapture log;
    // This device can be opened but refuses every write as if the disk were full, so the failure
    // shows only in Finish().
    AudioRecording full("/dev/full");
    Run(1);
    EXPECT_FALSE(full.Finish());
}

TEST_F(Audio, ASourceThatPassesIsHeardLeftAndHighThenRightAndLow) {
    const Heard heard;
    // These ears face backwards and are not used while the later ones are on. Once those go off,
    // left and right change places.
    stage.Create("Earlier ears").Add<AudioListener>().Owner().SetRotation(AngleAxis(180, Up));
    AudioListener& ears = stage.Create("Ears").Add<AudioListener>();
    AudioSource& source = stage.Create("Source").Add<AudioSource>();
    source.clip = Tone(1, {400}, /*loop=*/true);
    source.loop = true;
    source.nearDistance = 10;
    source.Play();
    for (int frame = 0; frame < 240; ++frame) {
        // Half a metre a frame is 30 m/s. The source passes 3 m in front of the ears after 2 s and
        // stops at x = 59.5.
        source.Owner().SetPosition({-60 + 0.5f * static_cast<float>(frame), 0, 3});
        stage.Frame();
    }
    EXPECT_GT(heard.Level(1, 1.5, Heard::Left), 2 * heard.Level(1, 1.5, Heard::Right));
    EXPECT_LT(heard.Level(1, 1.5, Heard::Left), 4 * heard.Level(1, 1.5, Heard::Right)) << "the other ear hears it, too";
    EXPECT_GT(heard.Level(2.5, 3, Heard::Right), 2 * heard.Level(2.5, 3, Heard::Left));
    // Sound travels at 343 m/s, so the approach raises 400 Hz to about 438, and the departure
    // lowers it to about 368.
    EXPECT_NEAR(heard.Tone(0.8, 1, 350, 450), 400 * 343 / (343 - 30.0), 2);
    EXPECT_NEAR(heard.Tone(3, 3.2, 350, 450), 400 * 343 / (343 + 30.0), 2);

    ears.SetEnabled(false);
    Run(0.5f);
    EXPECT_GT(heard.Level(4.2, 4.5, Heard::Left), 2 * heard.Level(4.2, 4.5, Heard::Right));
    source.farDistance = 50;
    Run(0.5f);
    // The source rests about 60 m away, beyond the new limit of 50.
    EXPECT_EQ(heard.Level(4.8, 5), 0);
    source.positional = false;
    Run(0.5f);
    EXPECT_GT(heard.Level(5.2, 5.5), 0.1);
    EXPECT_NEAR(heard.Level(5.2, 5.5, Heard::Left), heard.Level(5.2, 5.5, Heard::Right), 1e-3);
}

TEST_F(Audio, ASourceStartsAndStopsWithItsObject) {
    AudioSource& pattern = stage.CreateTemplate("Radio").Add<AudioSource>();
    pattern.clip = Tone(2);
    // Nobody calls Play(): the copy starts its clip by itself.
    AudioSource& source = stage.Copy(pattern);
    source.PlayOneShot(&Tone(3));
    source.SetTime(1);
    source.mute = true;
    Run(0.5f);
    EXPECT_NEAR(source.Time(), 1.5, 1e-3);
    for (const AudioInstanceState& sound : audio.Living()) EXPECT_EQ(audio.HeardVolume(sound.Handle), 0);
    Run(1);
    EXPECT_TRUE(source.IsPlaying());
    // The clip of 2 s has run out, as SetTime() had put it ahead by one; the single shot of 3 s
    // goes on.
    EXPECT_EQ(audio.LivingCount(), 1);

    source.Owner().SetActive(false);
    source.Play();
    EXPECT_FALSE(source.IsPlaying());
    // Set while the object is inactive, the time is kept for the next start.
    source.SetTime(0.5f);
    source.Owner().SetActive(true);
    EXPECT_EQ(source.Time(), 0.5f);
    Destroy(&source.Owner());
    Run(0.1f);
    EXPECT_EQ(audio.LivingCount(), 0);
}

}  // namespace
}  // namespace engine
