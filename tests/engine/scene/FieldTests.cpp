/*
 * Checks how described fields are read from text assets and JSON, written back, shown in menus and
 * documented. The records and assets here declare their fields once, and those descriptions drive
 * everything else. Most tests write a small asset through the Fields fixture, load it, and compare
 * either the values or the text of a saved copy. Assets stay loaded between steps, so a test that
 * reuses a file name has to clear them first.
 */
#include "TestContent.h"

#include "engine/scene/Describe.h"
#include "engine/scene/FieldJson.h"
#include "engine/scene/Layers.h"
#include "engine/scene/NamedNumbers.h"
#include "engine/scene/fields/Documentation.h"

#include <latch>
#include <thread>

namespace engine {

namespace {

enum class Mode { Off, Blinking, On };
// Stands for all bits. No single name covers it in the tested text, where it is written as -1.
enum Flags : int { None = 0, Left = 1, Right = 2, Everything = -1 };

struct Phase {
    float Duration = 3;
    Mode Light = Mode::On;
    // A record may contain lists of itself, so reading and writing have to work to any depth the
    // text goes to.
    std::vector<Phase> Inner;
};
RECORD(Phase) {
    field("Duration", &Phase::Duration).Range(0, 60).Unit("s");
    field("Light", &Phase::Light);
    field("Inner", &Phase::Inner);
}

struct Everyday : SettingsAsset {
    bool flag = false;
    int whole = 5;
    uint8_t small = 1;
    int64_t big = 0;
    float real = 0.5f;
    double precise = 0;
    Mode mode = Mode::Off;
    Flags flags = None;
    std::string text = "none";
    Vec2 pair{1, 2};
    Vec3 point{0, 0, 0};
    Int2 cell{0, 0};
    Quat turn = Identity;
    Color tint;
    Curve curve;
    // Differs on purpose from the 3 that a Phase has by itself: what counts as the default depends
    // on where the record lies.
    Phase phase{.Duration = 7};
    std::vector<int> numbers{1, 2, 3};
    std::vector<bool> bits;
    std::vector<std::string> names;
    std::vector<Vec3> points;
    std::vector<Phase> phases;
    std::vector<std::vector<int>> rows;
    std::optional<float> maybe;
    std::optional<Phase> maybePhase;
    Dictionary<Mode, Phase> plan;
    SerializableDictionary<std::string, int> prices;
    Ref<Everyday> other;
    std::vector<Ref<Everyday>> others;

private:
    // The description names the private field secret, so it needs access to it.
    friend void DescribeFields(FieldList<Everyday>&);
    int secret = 0;
};
ASSET(Everyday) {
    field("flag", &Everyday::flag);
    field("whole", &Everyday::whole).Range(0, 100).Help("A number of things");
    field("small", &Everyday::small);
    field("big", &Everyday::big);
    // The limit is a double and the field a float. 1.2f is slightly more than 1.2, and still "real
    // 1.2" has to pass without a complaint.
    field("real", &Everyday::real).Range(0, 1.2).Unit("m");
    field("precise", &Everyday::precise);
    field("mode", &Everyday::mode);
    field("flags", &Everyday::flags);
    field("text", &Everyday::text);
    field("pair", &Everyday::pair);
    field("point", &Everyday::point);
    field("cell", &Everyday::cell);
    field("turn", &Everyday::turn);
    field("tint", &Everyday::tint);
    field("curve", &Everyday::curve);
    field("phase", &Everyday::phase);
    field("numbers", &Everyday::numbers).Range(0, 10);
    field("bits", &Everyday::bits);
    field("names", &Everyday::names);
    field("points", &Everyday::points);
    field("phases", &Everyday::phases);
    field("rows", &Everyday::rows);
    field("maybe", &Everyday::maybe);
    field("maybePhase", &Everyday::maybePhase);
    field("plan", &Everyday::plan);
    field("prices", &Everyday::prices);
    field("other", &Everyday::other);
    field("others", &Everyday::others);
    field("secret", &Everyday::secret);
}

// The text has to be exactly what saving produces, since it is compared letter by letter. Fields
// with their default value are left out: a phase that is On has no Light line, and a lone dash is
// a Phase with nothing changed. An empty "numbers" is needed because the default list has three
// entries, and "maybePhase" alone means that there is a value, made of defaults.
constexpr std::string_view Full = R"(Everyday
  flag true
  whole 42
  small 255
  big -9007199254740993
  real 0.1
  precise 0.1
  mode Blinking
  flags -1
  text "says \"hi\\there\"\x01\nnext"
  pair 1e+20 -0.25
  point 1 2 3
  cell -4 5
  turn 0 1 0 0
  tint 1 0.5 0 1
  curve
    - 0 0 0 1
    - 1 1 inf 0
  phase
    Duration 3
    Inner
      -
      - Light Off
        Inner
          - Duration 1
  numbers
  bits true false true
  names "a b" "" "c"
  points
    - 1 2 3
    - 0 0 0
  phases
    - Duration 1
      Light Off
    -
  rows
    - 1 2
    -
    - 3
  maybe 0
  maybePhase
  plan
    - On =
      Duration 9
    - Off =
  prices
    - "Bread" = 3
    - "" = 0
  other @All.asset
  others none @Folder/Plain.asset
  secret 7
)";

struct Fields : TestContent {
    // Writes the text as Case.asset and loads it. Each call uses the same name, so the assets are
    // cleared first to have the new text read.
    const Everyday* Load(std::string_view text) {
        Assets::Clear();
        Write("Case.asset", text);
        return Assets::Load<Everyday>("Case");
    }
};

TEST_F(Fields, EveryKindIsReadAndWrittenAlike) {
    LogCapture log;
    Write("All.asset", Full);
    Write("Folder/Plain.asset", "Everyday\n");
    auto* all = Assets::Load<Everyday>("All");
    ASSERT_TRUE(all);
    EXPECT_EQ(log.Lines().size(), 0u) << log.Lines()[0].Text;

    EXPECT_EQ(all->Name(), "All");
    // One more than 2 to the power of 53, which a double cannot hold, so the number must never
    // pass through one.
    EXPECT_EQ(all->big, -9007199254740993);
    EXPECT_EQ(all->flags, Everything);
    EXPECT_EQ(all->text, "says \"hi\\there\"\x01\nnext");
    // The text gives x, y, z and w, while the constructor takes w first: "0 1 0 0" is a half turn
    // about y.
    EXPECT_EQ(all->turn, Quat(0, 0, 1, 0));
    EXPECT_EQ(all->curve.Evaluate(0.5f), 0);  // a step
    EXPECT_EQ(all->phase.Inner[1].Inner[0].Duration, 1);
    EXPECT_TRUE(all->numbers.empty());
    EXPECT_EQ(all->rows, (std::vector<std::vector<int>>{{1, 2}, {}, {3}}));
    // An optional that holds zero is not the same as an empty one.
    EXPECT_EQ(all->maybe, 0.0f);
    EXPECT_TRUE(all->maybePhase);
    EXPECT_EQ(all->plan.begin()->first, Mode::On);
    EXPECT_EQ(all->prices["Bread"], 3);
    // An asset may refer to itself, and gets the very object that is being loaded.
    EXPECT_EQ(all->other, all);
    EXPECT_EQ(all->others[1]->Name(), "Plain");
    EXPECT_EQ(all->others[1]->whole, 5);

    ASSERT_TRUE(Assets::Save(*all, "Copy/Of all"));
    std::string expected(Full);
    // The copy refers to itself under its new name, and the blank in that name calls for quotes.
    expected.replace(expected.find("@All.asset"), 10, "\"@Copy/Of all.asset\"");
    EXPECT_EQ(Read("Copy/Of all.asset"), expected);
}

TEST_F(Fields, EveryKindButReferencesComesBackFromJson) {
    std::string text(Full);
    // Cuts from the line of "other" up to that of "secret", which takes out both reference fields.
    text.erase(text.find("  other @"), text.find("  secret") - text.find("  other @"));
    text.replace(text.find("inf"), 3, "2");  // JSON has no infinity
    const std::string json = ToJson(*Load(text)).Write();
    auto& copy = Assets::Create<Everyday>("Copy");
    ASSERT_TRUE(FromJson(copy, *Json::Parse(json))) << json;
    ASSERT_TRUE(Assets::Save(copy, "Copy"));
    EXPECT_EQ(Read("Copy.asset"), text);

    // Each misfit starts with a good value for whole. It must not stay behind when a later part is
    // refused: whole remains 42 and the JSON of the copy is the same as before.
    for (const char* misfit : {R"({"whole":1,"small":256})", R"({"whole":1,"numbers":[1,"2"]})", R"({"whole":1,"phase":3})",
                               R"({"whole":1,"prices":{"keys":["a"],"values":[]}})"}) {
        EXPECT_FALSE(FromJson(copy, *Json::Parse(misfit))) << misfit;
        EXPECT_EQ(ToJson(copy).Write(), json) << misfit;
    }
    // Unknown names and numbers out of range are no reason to refuse; 101 is brought down to 100.
    EXPECT_TRUE(FromJson(copy, *Json::Parse(R"({"whole":101,"unknown":1})")));
    EXPECT_EQ(copy.whole, 100);
}

// What is wrong is named with file, line and field; everything else is read.
TEST_F(Fields, MistakesCostOnlyTheirOwnLine) {
    // An empty Message means that nothing may be logged. Without a Result only the log and the
    // fields after the line are checked.
    struct {
        std::string_view Line, Message;
        std::function<bool(const Everyday&)> Result;
    } cases[] = {
        {"unknown 3", "Everyday has no field 'unknown'", nullptr},
        {"Whole 3", "Everyday has no field 'Whole'. It is written 'whole'", [](auto& a) { return a.whole == 5; }},
        {"whole many", "whole: integer expected, not 'many'", [](auto& a) { return a.whole == 5; }},
        {"whole 3.5", "whole: integer expected, not '3.5'", [](auto& a) { return a.whole == 5; }},
        {"whole", "whole: integer expected", [](auto& a) { return a.whole == 5; }},
        {"whole 101", "whole: outside 0 to 100", [](auto& a) { return a.whole == 100; }},
        {"whole 3 4", "whole: the line should end before '4'", [](auto& a) { return a.whole == 3; }},
        {"small 256", "small: integer expected", [](auto& a) { return a.small == 1; }},
        {"real 1.2", "", [](auto& a) { return a.real == 1.2f; }},
        {"real nan", "real: 'nan' is not a number", [](auto& a) { return !std::isnan(a.real); }},
        {"numbers 1 -2", "numbers: outside 0 to 10",
         [](auto& a) {
             // The range holds for each number of the list: 1 stays, and -2 is raised to 0.
             return a.numbers == std::vector{1, 0};
         }},
        {"flag maybe", "flag: true or false expected", [](auto& a) { return !a.flag; }},
        {"mode 1", "", [](auto& a) { return a.mode == Mode::Blinking; }},
        {"mode Red", "mode: Off (0), Blinking (1), On (2), or a number expected, not 'Red'",
         [](auto& a) { return a.mode == Mode::Off; }},
        {"maybe x", "maybe: float expected", [](auto& a) { return !a.maybe; }},
        {"text \"open", "text: a text has no closing quote", nullptr},
        {"tint 1 0 0", "tint: a colour such as #F2C230 or 0.95 0.76 0.19 1 expected", nullptr},
        {"point 1 2", "point: 3 floats expected", [](auto& a) { return a.point == Zero; }},
        {"phases\n    - Length 3\n    - Duration 61", "Case.asset:4: Phase has no field 'Length'",
         [](auto& a) { return a.phases.size() == 2 && a.phases[1].Duration == 60; }},
        {"phases\n    Duration 3", "Case.asset:4: phases: an item ('- ...') expected",
         [](auto& a) { return a.phases.empty(); }},
        {"whole 3\n    real 1", "Case.asset:4: whole: nothing can lie below",
         [](auto& a) { return a.whole == 3 && a.real == 0.5f; }},
        {"prices\n    - \"a\" 3\n    - \"b\" = 4", "prices: '=' behind the key expected",
         [](auto& a) { return a.prices.Count() == 1; }},
        {"other @Missing.asset", "other: '@Missing.asset' cannot be loaded", [](auto& a) { return !a.other; }},
        {"other @../../etc/passwd.asset", "There is no ../../etc/passwd.asset in", [](auto& a) { return !a.other; }},
        {"other #3", "other: '#3' means no object", [](auto& a) { return !a.other; }},
    };
    for (const auto& [line, message, result] : cases) {
        LogCapture log;
        // The tested line is the third, behind the type and a comment, which also shows that
        // comments count as lines. The fields after it prove that reading went on.
        const Everyday* asset = Load(fmt::format("Everyday\n  // a comment\n  {}\n  secret 1\n  big 8", line));
        ASSERT_TRUE(asset) << line;
        EXPECT_TRUE(message.empty() ? log.Lines().empty() : log.Contains(message))
            << line << "\n"
            << (log.Lines().empty() ? "" : log.Lines()[0].Text);
        const bool elsewhere =
            message.empty() || message.starts_with("Case") || message.starts_with("There") || line.find("\n") != line.npos;
        EXPECT_TRUE(elsewhere || log.Contains("Case.asset:3: ")) << line;
        EXPECT_TRUE(!result || result(*asset)) << line;
        EXPECT_EQ(asset->big, 8) << line;
    }
}

struct Limits : SettingsAsset {
    // Code keeps metres per second and radians; the numbers in files and documentation are in the
    // measure given to In().
    float Speed = 50 / 3.6f;
    float Angle = 20 * DegreesToRadians;
    float ReachSQ = 3.5f * 3.5f;
};
ASSET(Limits) {
    // The range is meant in the shown measure, so its upper end is 130 km/h, not 130 metres per
    // second.
    field("speed", &Limits::Speed).In(Measure::KmPerHour).Range(0, 130);
    field("angle", &Limits::Angle).In(Measure::Degrees);
    field("reach", &Limits::ReachSQ).In(Measure::Metres);
}

TEST_F(Fields, PeopleReadOtherMeasuresThanCode) {
    EXPECT_THAT(Document(TypeInfo::Of<Limits>()), testing::HasSubstr("| speed | float | 50 | 0 to 130 | km/h |"));
    // Converting on loading and back on saving must not add stray digits: 17.7 has to come out as
    // 17.7, although the stored speed is a rounded float.
    for (const std::string_view written :
         {"speed 130\n  angle 35\n  reach 0.2", "speed 17.7\n  angle 0.001\n  reach 12345.6"}) {
        Assets::Clear();
        Write("Case.asset", fmt::format("Limits\n  {}\n", written));
        auto* limits = Assets::Load<Limits>("Case");
        ASSERT_TRUE(limits);
        Assets::Save(*limits, "Copy");
        EXPECT_EQ(Read("Copy.asset"), fmt::format("Limits\n  {}\n", written));
    }
    Write("Fast.asset", "Limits\n  speed 131\n");
    // 131 is cut to 130 first and then converted.
    EXPECT_EQ(Assets::Load<Limits>("Fast")->Speed, 130 / 3.6f);
}

struct Sight : SettingsAsset {
    uint32_t hits = 0;
    // "none" gives a value without any layer, which differs from an optional that is empty.
    std::optional<NamedBits<Layers::Names>> shows;
    int stands = 0;
};
ASSET(Sight) {
    // The same names serve two meanings: hits is a set with one bit for each layer, stands is the
    // number of a single layer. Car is therefore 1 << 17 in the one and 17 in the other.
    field("hits", Named<Layers::Names>(&Sight::hits));
    field("shows", &Sight::shows);
    field("stands", Named<Layers::Names>(&Sight::stands));
}

TEST_F(Fields, NameLayers) {
    Write("Settings/PhysicsLayers.asset", "PhysicsLayers\n  names\n    - 5 = UI\n    - 17 = Car\n    - 30 = \"Deep water\"\n");
    // Layers without a name are written as numbers, and names with blanks in quotes. "Default 2"
    // and "Deep water" set bits 0, 2 and 30, while "all but UI 7" sets everything except bits 5
    // and 7. The saved copy must choose the same wording again.
    for (const auto& [text, hits] : {std::pair("Car", 1u << 17), std::pair("Default 2 \"Deep water\"", 1u | 1u << 2 | 1u << 30),
                                     std::pair("all", ~0u), std::pair("all but UI 7", ~(1u << 5 | 1u << 7))}) {
        Assets::Clear();
        const std::string written = fmt::format("Sight\n  hits {}\n  shows none\n  stands Car\n", text);
        Write("Case.asset", written);
        auto* sight = Assets::Load<Sight>("Case");
        ASSERT_TRUE(sight);
        EXPECT_EQ(sight->hits, hits);
        EXPECT_EQ(sight->shows->Value, 0u);
        EXPECT_EQ(sight->stands, 17);
        Assets::Save(*sight, "Copy");
        EXPECT_EQ(Read("Copy.asset"), written);
    }
    LogCapture log;
    Write("Wrong.asset", "Sight\n  hits Car Sky\n");  // not half of it
    // Car is a known layer, but one wrong name drops the whole line and leaves the default.
    EXPECT_EQ(Assets::Load<Sight>("Wrong")->hits, 0u);
    EXPECT_TRUE(log.Contains("Wrong.asset:2: hits: Default, UI, Car, Deep water, or a number below 32 expected, not 'Sky'"));
}

struct MenuSettings : SettingsAsset {
    bool hasTraffic = false;
    float maxCarSpeed = 60;
    int showUI = 0;
    int plain = 0;
    // Counts the calls of Count() and is not described as a field, so it appears in no menu.
    int changes = 0;
    void Count() { ++changes; }
};
ASSET(MenuSettings) {
    field("hasTraffic", &MenuSettings::hasTraffic).Label("Traffic?");
    // Shown only while hasTraffic is true. The bar in the help text is there to test that it is
    // escaped in the table.
    field("maxCarSpeed", &MenuSettings::maxCarSpeed)
        .Range(0, 200)
        .Unit("km/h")
        .Help("Limit | for all")
        .ShowIf("hasTraffic")
        .OnChange<&MenuSettings::Count>();
    // The exclamation mark turns the condition round, so this field and maxCarSpeed take turns.
    field("showUI", &MenuSettings::showUI).ShowIf("!hasTraffic");
    field("plain", &MenuSettings::plain).Hidden();
}

TEST(Descriptions, GiveAllThreadsTheSameDefaults) {
    constexpr int Threads = 8;
    const std::span<const TypeInfo* const> types = TypeInfo::All();
    std::array<std::vector<const void*>, Threads> found;
    {
        // Holds all threads back until the last has started, so that they ask for the defaults at
        // the same moment. It is declared before the threads because they must be joined before it
        // goes.
        std::latch start(Threads);
        std::vector<std::jthread> threads;
        // Each thread fills a list of its own, so the test needs no lock.
        for (std::vector<const void*>& defaults : found) {
            threads.emplace_back([&] {
                start.arrive_and_wait();
                for (const TypeInfo* type : types) defaults.push_back(type->Default());
            });
        }
    }
    // The threads were joined at the end of the block, so the lists are complete. Equal addresses
    // mean that each default was made once and shared.
    for (const std::vector<const void*>& defaults : found) EXPECT_EQ(defaults, found[0]);
}

TEST(Descriptions, ServeMenusAndDocumentation) {
    MenuSettings settings;
    const TypeInfo& type = TypeInfo::Of<MenuSettings>();
    // Looks at the settings anew on each call, so the same function answers before and after the
    // switch.
    const auto shown = [&] {
        std::vector<std::string> titles;
        for (const Field& field : type.Fields()) {
            if (field.IsShown(type, &settings)) titles.push_back(field.Title());
        }
        return titles;
    };
    // Without a label the title comes from the name: showUI becomes "Show UI". The hidden field
    // plain is missing both times.
    EXPECT_THAT(shown(), testing::ElementsAre("Traffic?", "Show UI"));
    settings.hasTraffic = true;
    EXPECT_THAT(shown(), testing::ElementsAre("Traffic?", "Max car speed"));
    // Setting a field directly tells nobody; Changed() is what calls the function given to
    // OnChange.
    type.FindField("maxCarSpeed")->Changed(static_cast<SettingsAsset*>(&settings));
    EXPECT_EQ(settings.changes, 1);
    // The 60 is the initial value of the member, and the bar in the help is escaped so that it
    // does not open another column.
    EXPECT_THAT(Document(type), testing::HasSubstr("| maxCarSpeed | float | 60 | 0 to 200 | km/h | Limit \\| for all |"));
    EXPECT_THAT(Document(TypeInfo::Of<Phase>()), testing::HasSubstr("| Light | Mode: Off, Blinking, On | On |"));
}

}  // namespace

}  // namespace engine
