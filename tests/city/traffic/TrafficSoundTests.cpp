/*
 * Checks that the sound of cars follows what they do and that listening changes nothing in the
 * simulation. ParkedCar prepares a single car that stands without a driver, and GetIn sets it
 * going; a test then steps frame by frame, asks Playing which sounds are on, or records with Heard
 * and measures level and tone. The last test runs a busy town three times and compares its hashes
 * and recordings. Times are counted in frames of 1/60 s.
 */
#include "city/core/CullComponents.h"
#include "city/run/CityRun.h"
#include "city/traffic/Components.h"
#include "engine/render/SceneCamera.h"
#include "tests/city/sound/SoundScene.h"
#include "tests/engine/audio/Heard.h"

namespace city {
namespace {

// Moves the cull point and the camera together. They are set separately, and a test that moved
// only one would compare cars in view from one place with sounds heard from another.
void Watch(CityRun& city, const Vec3& position, const Vec3& forward = Forward) {
    city.SetCullPoint(position);
    city.Camera().Owner().SetPositionAndRotation(position, LookRotation(forward));
}

// A city with one car, which stands empty in a long street. The camera is beside the street, 15 m on.
struct ParkedCar {
    Peer peer{"listener"};
    // Stands before city because members are built in this order and destroyed in reverse, so the
    // scope lasts for the whole life of the city.
    Peer::Scope as{peer};
    CityRun city{{.Roads = {.Columns = 2, .Rows = 2, .StreetLength = 300}, .Cars = 1}};
    Entity car;

    explicit ParkedCar(bool hasSounds) {
        city.Settings().trafficParkingSupport = true;
        Assets::Load<SoundLevelConfig>("City/SoundLevel")->crowdSound = false;
        city.Settings().antiStuckSupport = false;
        Assets::Load<SoundLevelConfig>("City/SoundLevel")->hasSounds = hasSounds;
        city.Start();
        car = Query<On<CarTag>>(city.Entities()).Single();
        // A fixed model keeps the runs comparable. The car then brakes for 5 s and loses its
        // driver only after that, so that it is at rest when the test begins.
        city.Entities().Set(car, CarModelComponent{0});
        city.Entities().Remove<CarEngineStartedTag>(car);
        city.Entities().Set(car, VehicleInputReader::GetBrake());
        city.Run(5);
        city.Entities().Remove<HasDriverTag>(car);
        const LocalTransform at = city.Entities().Get<LocalTransform>(car);
        // The camera stands 4 m to the right of the car's line and looks across it. Facing that
        // way, the car's forward direction is the camera's right, so the car starts 15 m to the
        // left and leaves to the right.
        Watch(city, at.Position + 15.0f * at.Forward() + 4.0f * at.Right(), -at.Right());
        city.Run(1);
    }
    void GetIn() { city.Entities().Add(car, ComponentSet::Of<HasDriverTag, CarIgnitionStartedTag, CarCustomEnginePitchTag>()); }
    float Speed() const { return city.Entities().Get<SpeedComponent>(car).Value; }
};

TEST(TrafficSound, ACarIsStartedBeforeItMovesWhetherOrNotThatIsHeard) {
    std::vector<double> moves;
    for (const bool hasSounds : {true, false}) {
        ParkedCar parked(hasSounds);
        parked.GetIn();
        double time = 0, ignition = 0, engine = 0;
        // The limit of 10 s ends the loop if the car never moves; the check of time against 6.05
        // then fails.
        for (; parked.Speed() == 0 && time < 10; time += 1 / 60.0) {
            parked.city.Frame();
            // Zero stands for "not heard yet", so only the first frame with the sound is kept, and
            // a silent run ends with 0.
            if (ignition == 0 && !Playing("Ignition").empty()) ignition = time;
            if (engine == 0 && !Playing("Engine").empty()) engine = time;
        }
        EXPECT_NEAR(ignition, hasSounds ? 2.0 : 0, 0.06);
        EXPECT_NEAR(engine, hasSounds ? 4.8 : 0, 0.06);
        EXPECT_NEAR(time, 6.05, 0.05);
        moves.push_back(time);
    }
    // Exact equality is meant: both times are sums of the same step, so they are equal when the
    // number of frames is.
    EXPECT_EQ(moves[0], moves[1]);
}

TEST(TrafficSound, ACarThatDrivesOffRisesInPitchAndPassesFromLeftToRight) {
    ParkedCar parked(/*hasSounds=*/true);
    parked.GetIn();
    parked.city.Run(5.9);
    // Recording begins 5.9 s after the driver got in, just before the car moves at about 6.05 s.
    // Times below count from here.
    const Heard heard;
    std::vector<float> speeds;
    double passes = 0;
    while (heard.Seconds() < 6) {
        parked.city.Frame();
        speeds.push_back(parked.Speed());
        const Vec3 seen = parked.city.Camera().Owner().ToLocal(parked.city.Entities().Get<LocalToWorld>(parked.car).Position);
        // Overwritten as long as the car is left of the camera, so it ends as the last moment
        // before the car passes.
        if (seen.x < 0) passes = heard.Seconds();
    }
    // Leaves at least 1.5 s of sound on either side of the passing to measure.
    ASSERT_GT(passes, 1.5);
    ASSERT_LT(passes, 4.5);
    EXPECT_GT(heard.Level(0, passes, Heard::Left), 1.5 * heard.Level(0, passes, Heard::Right));
    EXPECT_GT(heard.Level(passes, 6, Heard::Right), 1.5 * heard.Level(passes, 6, Heard::Left));

    // Whichever engine was drawn, it fires 46 to 60 times a second at pitch 1. This listens to the second harmonic.
    const auto pitchAt = [&](double time) { return 0.6 + 0.04 * speeds[static_cast<size_t>(time * 60)]; };
    // The band moves with the expected pitch. At 5 m/s that is 0.6 + 0.04 * 5 = 0.8, so the tone
    // is sought from 68 to 102 Hz.
    const auto toneAt = [&](double time) {
        return heard.Tone(time - 0.2, time + 0.2, std::lround(85 * pitchAt(time)), std::lround(128 * pitchAt(time)));
    };
    EXPECT_GT(toneAt(4), 1.3 * toneAt(0.5));
    // Divided by its pitch, the tone must be the same early and late, which shows that it rises
    // with the speed and not just somehow.
    EXPECT_NEAR(toneAt(4) / pitchAt(4), toneAt(0.5) / pitchAt(0.5), 5);
}

TEST(TrafficSound, ACityIsTheSameHeardOrNotAndHasOneEngineForEachCarInView) {
    std::vector<uint64_t> hashes;
    std::vector<std::vector<int16_t>> recordings;
    // Two recorded runs show that the sound repeats; the third, without a recorder, shows that
    // recording leaves the world as it is.
    for (const bool isRecorded : {true, true, false}) {
        CityRun city({.Roads = {.Columns = 3, .Rows = 3}, .Cars = 100});
        Assets::Load<AudioEvent>("Sounds/Crowd")->Seconds = 0.2f;  // it takes long to render
        std::optional<Heard> heard;
        if (isRecorded) heard.emplace();
        city.Start();
        for (int second = 0; second < 8; ++second) {
            Watch(city, {25.0f * static_cast<float>(second), 2, 100});
            city.Run(1);
            const int inView = Query<On<CarTag, HasDriverTag, InViewOfCameraTag>>(city.Entities()).Count();
            EXPECT_GT(inView, 0);
            EXPECT_NEAR(std::ssize(Playing("Engine")), inView, 2);
        }
        hashes.push_back(WorldHash::Of(city.Entities()).Total);
        // The unrecorded run stops here, so there are three hashes but two recordings.
        if (!heard) continue;
        EXPECT_GT(heard->Level(4, 8), 0.005);
        EXPECT_LT(heard->Peak(), 0.99);
        recordings.push_back(heard->Samples);
    }
    EXPECT_TRUE(recordings[0] == recordings[1]);
    EXPECT_EQ(hashes[0], hashes[2]);
}

}  // namespace
}  // namespace city
