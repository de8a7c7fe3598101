/*
 * Turns a text of roads, crossings and pieces into scene objects that the road conversion reads
 * through the interfaces of RoadObjects.h. Each line becomes one object below a fresh layout
 * object. Three passes then run over the whole layout: roads are split where they pass a crossing,
 * crossings are added where enough ends meet, and both ends of each road are linked to what they
 * touch. The passes find their objects by component type below the layout and hand results on only
 * through the scene. A console command wraps this in a stage of its own, generates the segments
 * and saves the scene.
 */
#include "city/road/splines/SplineFileGenerator.h"

#include "city/road/CityEditorBookmarks.h"
#include "city/road/PathHelper.h"
#include "city/road/splines/StreetPlan.h"
#include "engine/base/Commands.h"
#include "engine/base/Log.h"
#include "engine/scene/Describe.h"
#include "engine/scene/Stage.h"

#include <fstream>
#include <iomanip>
#include <sstream>

namespace city {

COMPONENT(SplineFileGenerator) {
    field.Base<RSGeneratorBase>();
    field("file", &SplineFileGenerator::file);
}

namespace {

constexpr float Farthest = 100'000;  // metres from the origin
constexpr float LongestRoad = 10'000;
// Metres. Cutting, adding crossings and linking share this tolerance, so that a crossing near
// enough to cut a road is also near enough to be linked to both parts.
constexpr float Touching = 2;

// A cubic Hermite curve through the points. Its tangents bisect the bends and are as long as their stretch, so that it does
// not overshoot where a short stretch follows a long one.
std::vector<Vec3> SampleSpline(const std::vector<Vec3>& points) {
    constexpr float Step = 4;
    // A unit vector. The first and last points have one neighbour, so the curve leaves them
    // straight towards it.
    const auto tangent = [&](size_t i) {
        const Vec3 in = i > 0 ? Normalized(points[i] - points[i - 1]) : Zero;
        return Normalized(in + (i + 1 < points.size() ? Normalized(points[i + 1] - points[i]) : Zero));
    };
    std::vector<Vec3> samples;
    for (size_t i = 0; i + 1 < points.size(); ++i) {
        const float length = Distance(points[i], points[i + 1]);
        // A stretch of 10 m gives 3 samples, at t = 0, 1/3 and 2/3; its end comes from the next
        // stretch or from the line after the loop. Equal neighbours give a count of 0, so nothing
        // is divided by zero. The cap limits a stretch to 25,000 samples.
        const int count = static_cast<int>(std::ceil(std::min(length, Farthest) / Step));
        for (int step = 0; step < count; ++step) {
            const float t = static_cast<float>(step) / static_cast<float>(count), rest = 1 - t;
            const Vec3 bulge = (tangent(i) * rest - tangent(i + 1) * t) * (length * t * rest);
            samples.push_back(Lerp(points[i], points[i + 1], t * t * (3 - 2 * t)) + bulge);
        }
    }
    if (!points.empty()) samples.push_back(points.back());
    return samples;
}

class SplineFileRoad : public RoadWrapperBase<ISplineRoad> {
public:
    float width = 8;
    int laneCount = 0;
    std::vector<Vec3> points;  // in its object's space
    // Filled by FindConnections once all roads are cut. Null means that nothing touches that end.
    Ref<Component> start, end;

    float Width() const override { return width; }
    int LaneCount() const override { return laneCount; }
    Component* StartConnectionObject() const override { return start.Get(); }
    Component* EndConnectionObject() const override { return end.Get(); }
    bool IsAvailable() const override { return Enabled(); }
    // The curve is sampled anew at each call, so callers that need it more than once should keep
    // the result.
    std::vector<Vec3> Points() const override {
        std::vector<Vec3> samples = SampleSpline(points);
        for (Vec3& sample : samples) sample = Owner().ToWorld(sample);
        return samples;
    }
    // Needs points: front and back of an empty vector are undefined.
    Vec3 End(bool atEnd) const { return Owner().ToWorld(atEnd ? points.back() : points.front()); }

    // Two or more, in the world. The road is known by its object's place, which must not be that of a crossing.
    void SetPoints(std::vector<Vec3> inWorld) {
        points = std::move(inWorld);
        const size_t half = points.size() / 2;
        // The middle of the central stretch: points 0 and 1 of two, or 1 and 2 of five. The object
        // has to move before the next line, because ToLocal depends on where it stands.
        Owner().SetPosition((points[half - 1] + points[half]) * 0.5f);
        for (Vec3& point : points) point = Owner().ToLocal(point);
    }
};
COMPONENT(SplineFileRoad) {
    field("width", &SplineFileRoad::width).Range(0, 200).Unit("m");
    field("laneCount", &SplineFileRoad::laneCount).Range(0, 20);
    // Twice the limit of the file, because the difference of two coordinates within Farthest can
    // be that large.
    field("points", &SplineFileRoad::points).Range(-2 * Farthest, 2 * Farthest);
    field("start", &SplineFileRoad::start);
    field("end", &SplineFileRoad::end);
}

class SplineFileCrossing : public RoadWrapperBase<ICrossingRoad> {};
COMPONENT(SplineFileCrossing) {}

class SplineFilePiece : public RoadWrapperBase<ICustomPrefabRoad> {};
COMPONENT(SplineFilePiece) {}

const char* AddRoad(SceneObject& object, std::span<const float> numbers) {
    // Two numbers and three for each point make 8, 11, 14 and so on, so the remainder by 3 is 2.
    // With 10 numbers, a coordinate is missing or left over.
    if (numbers.size() < 8 || numbers.size() % 3 != 2) return "a road has a width, a lane count and two or more points";
    if (numbers[0] < 1 || numbers[0] > 200) return "a road is 1 to 200 m wide";
    if (numbers[1] < 0 || numbers[1] > 20 || numbers[1] != std::floor(numbers[1])) return "a road has 0 to 20 lanes";
    // Borrowed for its Length, which is measured straight from point to point and not along the
    // curve.
    StreetPlan line;
    for (size_t i = 2; i < numbers.size(); i += 3) line.Points.emplace_back(numbers[i], numbers[i + 1], numbers[i + 2]);
    if (line.Length() > LongestRoad) return "a road is at most 10 km long. Cut it in two";
    SplineFileRoad& road = object.Add<SplineFileRoad>();
    road.width = numbers[0];
    road.laneCount = static_cast<int>(numbers[1]);
    road.SetPoints(std::move(line.Points));
    return nullptr;
}

// Gives what is wrong with the line, or null.
const char* ReadLine(const std::string& line, SceneObject& parent) {
    std::istringstream words(line);
    std::string kind, name;
    if (!(words >> kind) || kind.starts_with('#')) return nullptr;
    // A name in quotes may hold spaces; a single word is also read without them.
    if (!(words >> std::quoted(name))) return "a name is expected";
    std::vector<float> numbers;
    // A number that ends the line has already set eof, and blanks after it set eof in the second
    // test. A # after the numbers starts a remark.
    while (!words.eof() && !(words >> std::ws).eof() && words.peek() != '#') {
        // Written as a negated comparison so that NaN is refused too.
        if (!(words >> numbers.emplace_back()) || !(std::abs(numbers.back()) <= Farthest))
            return "numbers up to 100000 are expected";
    }

    // The object exists before its kind and numbers are checked. On a mistake it stays behind, and
    // Read destroys it with the layout.
    SceneObject& object = parent.GetStage().Create(name, &parent);
    if (kind == "road") return AddRoad(object, numbers);
    if (kind != "crossing" && kind != "piece") return "a line begins with road, crossing or piece";
    if (numbers.size() != (kind == "piece" ? 4u : 3u)) return "a crossing has a point, and a piece has a point and a yaw";
    object.SetPosition({numbers[0], numbers[1], numbers[2]});
    if (kind == "crossing") object.Add<SplineFileCrossing>();
    else object.Add<SplineFilePiece>().Owner().SetRotation(AngleAxis(numbers[3], Up));
    return nullptr;
}

// The road ends at the point, which lies on this stretch of its samples. Gives the new road that goes on from there.
SplineFileRoad& Cut(SplineFileRoad& road, std::span<const Vec3> samples, int stretch, const Vec3& point,
                    const std::string& name) {
    // Samples this close to the cut are dropped, or the parts would begin or end with a tiny
    // stretch.
    const auto isClear = [&](const Vec3& sample) { return Distance(sample, point) > Touching; };
    std::vector<Vec3> before, after{point};
    // With stretch 5, samples 0 to 5 stay with the road and those from 6 on go to the new one.
    // Callers choose a point more than 2 m from the first and last sample, so both parts keep at
    // least two points.
    std::ranges::copy_if(samples.first(stretch + 1), std::back_inserter(before), isClear);
    std::ranges::copy_if(samples.subspan(stretch + 1), std::back_inserter(after), isClear);
    before.push_back(point);

    // It gets the same parent, so the later passes find it below the layout.
    SplineFileRoad& rest = road.GetStage().Create(name, road.Owner().Parent()).Add<SplineFileRoad>();
    rest.width = road.width;
    rest.laneCount = road.laneCount;
    rest.SetPoints(std::move(after));
    road.SetPoints(std::move(before));
    return rest;
}

// At one of the crossings, which is then taken off the list. A ring is cut in half: a segment does not lead into itself.
SplineFileRoad* CutOnce(SplineFileRoad& road, std::vector<SplineFileCrossing*>& crossings, const std::string& name) {
    const std::vector<Vec3> samples = road.Points();
    if (samples.size() < 3) return nullptr;
    const auto isInner = [&](const Vec3& point) {
        return Distance(point, samples.front()) > Touching && Distance(point, samples.back()) > Touching;
    };
    for (SplineFileCrossing* crossing : crossings) {
        const Vec3 point = crossing->Position();
        const int stretch = PathHelper::NearestStretch(samples, point);
        const Vec3 foot = PathHelper::NearestPoint(samples[stretch], samples[stretch + 1], point);
        // A crossing at an end needs no cut, as FindConnections links it. The cut is made at the
        // crossing itself and not at the foot on the road, so both new ends lie exactly on it.
        if (Distance(foot, point) > Touching || !isInner(point)) continue;
        // Changing the list inside its own loop works only because the function returns right
        // after.
        std::erase(crossings, crossing);
        return &Cut(road, samples, stretch, point, name);
    }
    const int half = static_cast<int>(samples.size()) / 2;
    // Neither half is a ring again, as the middle lies more than 2 m from both ends.
    const bool isRing = Distance(samples.front(), samples.back()) <= Touching && isInner(samples[half]);
    return isRing ? &Cut(road, samples, half, samples[half], name) : nullptr;
}

// The conversion takes roads that meet others only with their ends.
void CutRoads(const SceneObject& layout) {
    const auto crossings = layout.GetAllInChildren<SplineFileCrossing>();
    for (SplineFileRoad* whole : layout.GetAllInChildren<SplineFileRoad>()) {
        std::vector<SplineFileRoad*> parts{whole};
        // A fresh copy for each road, since one crossing may cut several.
        std::vector<SplineFileCrossing*> untried = crossings;
        // A part is tried again until nothing cuts it, and the rest waits at the end of the list.
        // Numbers follow the order of cuts, not the way along the road: "High Street" is cut into
        // itself and "High Street 2", and another cut in its first part gives "High Street 3",
        // which lies between them.
        for (size_t i = 0; i < parts.size();) {
            SplineFileRoad* rest = CutOnce(*parts[i], untried, fmt::format("{} {}", whole->RoadName(), parts.size() + 1));
            if (rest) parts.push_back(rest);
            else ++i;
        }
    }
}

// Where three or more roads end, there is a crossing even if the file names none.
void AddMissingCrossings(SceneObject& layout) {
    std::vector<Vec3> ends, crossings;
    for (const SplineFileRoad* road : layout.GetAllInChildren<SplineFileRoad>())
        ends.insert(ends.end(), {road->End(false), road->End(true)});
    for (const SplineFileCrossing* crossing : layout.GetAllInChildren<SplineFileCrossing>())
        crossings.push_back(crossing->Position());
    for (const Vec3& end : ends) {
        const auto touches = [&](const Vec3& point) { return Distance(point, end) <= Touching; };
        // The count includes the end itself. Of three ends that meet, the first makes the
        // crossing, and the others then find it in the list and are skipped.
        if (std::ranges::any_of(crossings, touches) || std::ranges::count_if(ends, touches) < 3) continue;
        SceneObject& object = layout.GetStage().Create(fmt::format("Crossing {:.0f} {:.0f}", end.x, end.z), &layout);
        object.SetPosition(crossings.emplace_back(end));
        object.Add<SplineFileCrossing>();
    }
}

void FindConnections(const SceneObject& layout) {
    const auto roads = layout.GetAllInChildren<SplineFileRoad>();
    const auto crossings = layout.GetAllInChildren<SplineFileCrossing>();
    const auto find = [&](const SplineFileRoad& road, bool atEnd) -> Component* {
        const auto touches = [&](const Vec3& point) { return Distance(point, road.End(atEnd)) <= Touching; };
        for (SplineFileCrossing* crossing : crossings) {
            if (touches(crossing->Position())) return crossing;
        }
        for (SplineFileRoad* other : roads) {
            // A road may touch itself, but only with its opposite end; its own same end lies at
            // distance 0 and would match every time.
            if (touches(other->End(!atEnd)) || (other != &road && touches(other->End(atEnd)))) return other;
        }
        return nullptr;
    };
    for (SplineFileRoad* road : roads) {
        road->start = find(*road, /*atEnd=*/false);
        road->end = find(*road, /*atEnd=*/true);
    }
}

int ImportRoads(std::span<const std::string> arguments) {
    Options options(arguments);
    const std::string scene = options.Text("--save", "");
    const std::string config =
        options.Text("--config", fmt::format("{}RSGeneratorConfig", CityEditorBookmarks::CITY_EDITOR_CONFIGS_PATH));
    const bool overwrites = options.Flag("--overwrite");
    const std::string file = options.Next("file");
    options.ExpectNoMore();
    if (scene.empty()) throw UsageError("--save names the scene that is written, like Scenes/Village");
    // Tested before any work, so an existing scene is not replaced by mistake.
    if (!overwrites && Assets::Exists(scene))
        throw UsageError(fmt::format("{}/{} is already there. --overwrite replaces it", Assets::Root(), scene));

    Stage stage(StageMode::Editing);
    SplineFileGenerator& generator = stage.Create("Splines").Add<SplineFileGenerator>();
    generator.config = Assets::Load<RSGeneratorConfig>(config);
    generator.file = file;
    if (!generator.config || !generator.ReadLayout()) return 1;
    generator.Generate();
    if (generator.generatedSegments.empty()) throw std::runtime_error(fmt::format("{} holds no roads that can be built", file));
    Log::Information("{} segments, {} dead ends, {} left out", generator.generatedSegments.size(),
                     generator.deadEndNodes.size(), generator.failedSegments.size());
    // The scene is saved even when segments were left out, but the result is then 1, so a script
    // can notice.
    return stage.SaveScene(stage.ActiveScene(), scene) && generator.failedSegments.empty() ? 0 : 1;
}
COMMAND("import-roads", "FILE --save SCENE [--overwrite] [--config ASSET]",
        "Makes roads of a text file of splines and crossings, and saves them below content/", ImportRoads);

}  // namespace

bool SplineFileGenerator::ReadLayout() {
    std::ifstream text(file);
    if (!text) Log::Error("{} cannot be read", file);
    return text && Read(text);
}

bool SplineFileGenerator::Read(std::istream& text) {
    SceneObject& layout = GetStage().Create("Layout", &Owner());
    // Blank lines and remarks count too, so the message shows the line as an editor does.
    int number = 0;
    for (std::string line; std::getline(text, line);) {
        constexpr std::string_view ByteOrderMark = "\xEF\xBB\xBF";
        // Left in place, the mark would stick to the first word, and "road" would not be
        // recognised.
        if (++number == 1 && line.starts_with(ByteOrderMark)) line.erase(0, ByteOrderMark.size());
        const char* mistake = ReadLine(line, layout);
        if (!mistake) continue;
        Log::Error("{}:{}: {}", file, number, mistake);
        DestroyNow(&layout);
        return false;
    }
    // The order matters: cutting makes new ends, which count towards missing crossings, and links
    // can only point to crossings that exist by then.
    CutRoads(layout);
    AddMissingCrossings(layout);
    FindConnections(layout);
    // Only a layout directly below this object is destroyed; a source parent that stands elsewhere
    // in the scene is let go but kept.
    if (sourceRoadParent && sourceRoadParent->Parent() == &Owner()) DestroyNow(sourceRoadParent.Get());
    sourceRoadParent = layout;
    return true;
}

}  // namespace city
