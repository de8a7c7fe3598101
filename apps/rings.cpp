// 20,000 cars on rings of road, each following the one ahead. Drivers who brake a little late are enough for a jam to
// form out of nothing and travel backwards. The smallest living thing that runs on the entity runtime.
#include "engine/base/Commands.h"
#include "engine/base/Random.h"
#include "engine/base/Workers.h"
#include "engine/entities/System.h"
#include "engine/entities/World.h"
#include "engine/render/Picture.h"

#include <chrono>

using namespace engine;

namespace {

constexpr float CarLength = 4.5f;

struct Ring {
    float Radius;
};
// Place stays between 0 and the length of the ring, and Ahead must name a living Car, as
// LookAheadSystem uses it unchecked.
struct Car {
    float Place;  // metres along the ring
    float Speed;
    Entity Ahead;
};
// What a driver sees, written by LookAheadSystem and read by DriveSystem in the same frame. Gap
// runs from bumper to bumper.
struct View {
    float Gap, SpeedAhead;
};

float LengthOf(const Ring& ring) { return 2 * Pi * ring.Radius; }

// Towards the speed that one likes, unless the car ahead is too near for one's own speed, or slower.
float Acceleration(float speed, const View& view) {
    constexpr float Liked = 14, Strongest = 0.5f, Braking = 3, Reaction = 0.8f, Nearest = 2;
    // Grows when one is faster than the car ahead and is negative when one is slower; the maximum
    // in the next line then keeps the wanted gap from falling below Nearest.
    const float closing = speed * (speed - view.SpeedAhead) / (2 * std::sqrt(Strongest * Braking));
    const float wanted = Nearest + std::max(0.0f, speed * Reaction + closing);
    // At 6 m/s behind a car just as fast with a gap of 7.5 m, the wanted gap is 2 + 4.8 = 6.8 m.
    // Then near is 0.91 and fast 0.43, which leaves an acceleration of about 0.07. The floor of
    // 0.1 avoids a division by zero or by a negative gap.
    const float near = wanted / std::max(view.Gap, 0.1f), fast = speed / Liked;
    // With the gap at its floor the formula would give thousands of m/s² of braking, so it ends at
    // 8.
    return std::max(Strongest * (1 - fast * fast * fast * fast - near * near), -8.0f);
}

// Only looks and moves nobody, so the cars can be handled in parallel while they read each other's
// Car. All views of a frame thus show the same moment.
struct LookAheadSystem : System {
    Query<View, const Car, const Ring> cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([this](View& view, const Car& car, const Ring& ring) {
            const Car& ahead = *Entities().TryGet<Car>(car.Ahead);
            float distance = ahead.Place - car.Place;
            // The car ahead may have passed the start of the ring. On 628 m, with one at 620 and
            // the other at 5, the difference is -615 and becomes 13. A car alone on its ring
            // follows itself and sees a full round.
            if (distance <= 0) distance += LengthOf(ring);
            view = {distance - CarLength, ahead.Speed};
        });
    }
};
SYSTEM(LookAheadSystem);

struct DriveSystem : System {
    Query<Car, const View, const Ring> cars_{Required};

    void OnUpdate() override {
        cars_.Parallel([seconds = Time().Delta](Car& car, const View& view, const Ring& ring) {
            // Never below zero, so nobody rolls backwards. The fmod in the next line relies on it,
            // as it would return a negative place for a negative sum.
            car.Speed = std::max(0.0f, car.Speed + Acceleration(car.Speed, view) * seconds);
            car.Place = std::fmod(car.Place + car.Speed * seconds, LengthOf(ring));
        });
    }
};
// The order matters: driving first would use the views of the frame before.
SYSTEM(DriveSystem).After<LookAheadSystem>();

// Fills whole rings from the inside outwards, so the total ends somewhat above 20,000. The
// innermost, of radius 100, is 628 m long and takes 52 cars. The fixed seed gives the same start
// each time.
int AddCars(EntityManager& entities) {
    constexpr float Space = 12;  // metres of road for each car
    RandomGenerator random(1);
    int total = 0;
    for (float radius = 100; total < 20'000; radius += 3.5f) {
        const Ring ring{radius};
        const int count = static_cast<int>(LengthOf(ring) / Space);
        std::vector<Entity> cars;
        for (int i = 0; i < count; ++i) {
            // Shifts each car forward by up to 0.3 of its space. Neighbours stay at least 0.7 × 12
            // = 8.4 m apart, longer than a car, and keep their order. With equal spaces all cars
            // of a ring would accelerate alike.
            const float place =
                (static_cast<float>(i) + random.NextFloat(0, 0.3f)) * LengthOf(ring) / static_cast<float>(count);
            cars.push_back(entities.Create(ring, Car{place, 6}, View{}));
        }
        // A second pass, because the car ahead must exist before it can be named. The remainder
        // lets the last car follow the first and closes the ring.
        for (int i = 0; i < count; ++i) entities.Edit<Car>(cars[i]).Ahead = cars[(i + 1) % count];
        total += count;
    }
    return total;
}

Picture Draw(EntityManager& entities) {
    DrawList list;
    Query<const Car, const Ring> cars(entities);
    cars.Each([&](const Car& car, const Ring& ring) {
        const float angle = car.Place / ring.Radius;
        // The direction of travel is the direction outwards turned by a quarter, which is how the
        // position changes as the angle grows.
        const Vec3 out(std::sin(angle), 0, std::cos(angle)), along(out.z, 0, -out.x);
        // Red at a standstill, green from 10 m/s on.
        const float fast = std::clamp(car.Speed / 10, 0.0f, 1.0f);
        const Color slow = Rgb(0xE5484D), quick = Rgb(0x3DD68C);
        const Color color{Lerp(slow.R, quick.R, fast), Lerp(slow.G, quick.G, fast), Lerp(slow.B, quick.B, fast)};
        list.Line(out * ring.Radius, out * ring.Radius + along * CarLength, color, 2);
    });
    return Picture::Of(list, {.Background = Rgb(0x1B1F24)});
}

int RunRings(std::span<const std::string> arguments) {
    Options options(arguments);
    const int frames = options.Number("--frames", 6000, 1, 1'000'000);
    const int threads = options.Number("--threads", Workers::Shared().Count(), 1, 256);
    const std::string picture = options.Text("--picture", "");
    options.ExpectNoMore();
    Workers::Shared().SetCount(threads);

    World world;
    world.CreateSystem<LookAheadSystem, SimulationPhase>();
    world.CreateSystem<DriveSystem, SimulationPhase>();
    const int cars = AddCars(world.Entities());

    std::vector<float> times;
    for (int i = 0; i < frames; ++i) {
        const auto start = std::chrono::steady_clock::now();
        world.Frame();
        times.push_back(std::chrono::duration<float, std::milli>(std::chrono::steady_clock::now() - start).count());
    }
    std::sort(times.begin(), times.end());
    fmt::print("{} cars, {} frames of 1/60 s, {} threads\n", cars, frames, threads);
    // The times are sorted, so the middle one is the median: of 6000 frames these are entries 3000
    // and 5940. At least one frame is required above, which keeps both indices valid.
    fmt::print("A frame took {:.3f} ms; the slowest of a hundred {:.3f} ms\n\n", times[times.size() / 2],
               times[times.size() * 99 / 100]);
    fmt::print("Microseconds a frame:\n{}", world.Times());
    if (picture.empty()) return 0;
    return Draw(world.Entities()).Save(picture) ? 0 : 1;
}
COMMAND("rings", "[--frames N] [--threads N] [--picture FILE]", "20,000 cars follow each other, and jams come out of nothing",
        RunRings);

}  // namespace
