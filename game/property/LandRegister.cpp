/*
 * Holds what is built in each world in a map, and keeps it in a file with one line of JSON for
 * each world. The file is read once, when a world or the list of houses is first asked for; from
 * then on the map leads, and each save replaces the whole file. A bought thing goes from IsOpen
 * over IsOnItsWay to IsKept as its owner's account is saved, and only then gets into the file. A
 * sale makes BeforeSaving write at once. Whoever changes a World must set HasChanged, or its old
 * line is written again.
 */
#include "game/property/LandRegister.h"

#include "engine/base/Json.h"
#include "engine/base/Log.h"
#include "engine/hosting/Tokens.h"
#include "engine/storage/DataFiles.h"
#include "engine/storage/SavedFiles.h"
#include "game/property/PlaceableObject.h"
#include "game/screens/PlayerText.h"
#include "game/world/CustomNetManager.h"
#include "game/world/Instance.h"

#include <cmath>

namespace game {

namespace {

// None unless all of it makes sense. Whether the place lies on the plot shows when the world opens.
std::optional<LandRegister::Thing> ThingOf(const Json& record) {
    const std::span<const Json> parts = record.Items();
    // The order is kind, x, y, z, turn, as RecordOf writes it; change both together.
    if (parts.size() != 5 || !parts[0].AsText()) return std::nullopt;
    float numbers[4];
    for (size_t i = 0; i < 4; ++i) {
        const std::optional<float> number = parts[i + 1].AsFloat();
        if (!number || !std::isfinite(*number)) return std::nullopt;
        numbers[i] = *number;
    }
    // What is in the file has been paid for, since LineOf writes nothing else.
    return LandRegister::Thing{.Kind = *parts[0].AsText(),
                               .Position = {numbers[0], numbers[1], numbers[2]},
                               .Turn = numbers[3],
                               .Paid = LandRegister::Payment::IsKept};
}

// One bad thing refuses the whole house. A house without a plot number passes, since its owner can
// get another plot.
std::optional<LandRegister::House> HouseOf(const Json& record) {
    const std::span<const Json> things = record["things"].Items();
    const std::optional<double> seenAt = record["seen"].AsDouble();
    if (things.empty() || things.size() > LandRegister::MostThings || !seenAt) return std::nullopt;
    LandRegister::House house{.Plot = record["plot"].AsInt(), .SeenAt = *seenAt};
    for (const Json& each : things) {
        std::optional<LandRegister::Thing> thing = ThingOf(each);
        if (!thing) return std::nullopt;
        house.Things.push_back(std::move(*thing));
    }
    return house;
}

Json RecordOf(const LandRegister::Thing& thing) {
    return Json::Array({thing.Kind, thing.Position.x, thing.Position.y, thing.Position.z, thing.Turn});
}

[[maybe_unused]] const auto isListed = CustomNetManager::ListHouses = [] { return LandRegister::Current().Houses(); };

}  // namespace

LandRegister& LandRegister::Current() {
    static PerPeer<LandRegister> registers;
    return *registers;
}

LandRegister::LandRegister() {
    CustomNetManager::OnAccountsKept->Add([this] { NoticePayments(); });
}

bool LandRegister::IsKept() { return *CustomNetManager::Instance && (*CustomNetManager::Instance)->Accounts(); }

// Creates the world if there is none. The reference stays good while other worlds come and go, but
// NoticePayments erases a world that has neither Place nor Houses.
LandRegister::World& LandRegister::Of(const Instance& instance) {
    if (!IsKept()) return worlds_[{"", instance.uniqueName}];
    ReadOnce();
    return worlds_[{(*CustomNetManager::Instance)->Accounts()->Name(), instance.uniqueName}];
}

std::vector<HouseInfo> LandRegister::Houses() {
    std::vector<HouseInfo> houses;
    if (!IsKept()) return houses;
    ReadOnce();
    const std::string accounts = (*CustomNetManager::Instance)->Accounts()->Name();
    // Keys sort by accounts, then by world, so the empty world name leads to the first world of
    // these accounts.
    for (auto each = worlds_.lower_bound({accounts, ""}); each != worlds_.end() && each->first.Accounts == accounts; ++each) {
        for (const auto& [owner, house] : each->second.Houses) {
            if (!house.Things.empty()) houses.push_back({each->first.World, owner, static_cast<int64_t>(house.SeenAt)});
        }
    }
    return houses;
}

void LandRegister::NoteSale(World& world) { world.HasChanged = hasSold_ = true; }

// Marks what this save covers. What is bought after it stays IsOpen until the next save, so
// NoticePayments doesn't take it for paid too early.
void LandRegister::BeforeSaving(World& world, int32_t owner) {
    if (const auto house = world.Houses.find(owner); house != world.Houses.end()) {
        house->second.SeenAt = SecondsSince1970();
        for (Thing& thing : house->second.Things) {
            if (thing.Paid == Payment::IsOpen) thing.Paid = Payment::IsOnItsWay;
        }
    }
    if (hasSold_) Write();
}

void LandRegister::NoticePayments() {
    std::erase_if(worlds_, [](const auto& entry) { return !entry.second.Place && entry.second.Houses.empty(); });
    // A write that failed is tried again here, even if nothing has changed since.
    bool hasChanged = owesWrite_;
    for (auto& [key, world] : worlds_) {
        for (auto& [owner, house] : world.Houses) {
            for (Thing& thing : house.Things) {
                if (thing.Paid != Payment::IsOnItsWay) continue;
                thing.Paid = Payment::IsKept;
                world.HasChanged = true;
            }
        }
        hasChanged |= world.HasChanged;
    }
    if (hasChanged) Write();
}

// The file

void LandRegister::ReadOnce() {
    if (hasRead_) return;
    SavedFiles::ClaimForServer();                                     // each save replaces the whole file
    const std::string text = DataFiles::Read(FileName).value_or("");  // throws when there is one that can't be read
    // Set only after the read: if that throws, Write goes on refusing, and the file isn't replaced
    // by a register that knows nothing of it.
    hasRead_ = true;
    bool isWhole = true;
    for (std::string_view rest = text; !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find('\n'));
        rest.remove_prefix(std::min(rest.size(), line.size() + 1));
        isWhole &= Take(line);
    }
    if (isWhole) return;
    DataFiles::SetAside(FileName);
    Write();  // what could be read
}

// False if anything had to be left out; the houses that make sense are taken all the same. The
// line is kept as it was read, so an unchanged world needs no new JSON. A later line for the same
// world replaces the earlier one.
bool LandRegister::Take(std::string_view line) {
    const Json record = Json::Parse(line).value_or(Json());
    const std::optional<std::string> accounts = record["accounts"].AsText(), name = record["world"].AsText();
    if (!accounts || !name || !IsWorldName(*name)) return false;
    World world{.Line = std::string(line) + "\n"};
    for (const Json& each : record["houses"].Items()) {
        const int32_t owner = each["owner"].AsInt().value_or(0);
        std::optional<House> house = HouseOf(each);
        if (house && owner > 0) world.Houses[owner] = std::move(*house);
        else world.HasChanged = true;
    }
    const bool isWhole = !world.HasChanged;
    worlds_[{*accounts, *name}] = std::move(world);
    return isWhole;
}

std::string LandRegister::LineOf(const Key& key, const World& world) {
    Json houses = Json::Array();
    for (const auto& [owner, house] : world.Houses) {
        Json things = Json::Array();
        for (const Thing& thing : house.Things) {
            if (thing.Paid == Payment::IsKept) things.Add(RecordOf(thing));
        }
        if (things.Items().empty()) continue;
        houses.Add(Json::Object({{"owner", owner},
                                 {"plot", house.Plot ? Json(*house.Plot) : Json()},
                                 {"seen", static_cast<int64_t>(house.SeenAt)},
                                 {"things", std::move(things)}}));
    }
    if (houses.Items().empty()) return {};
    return Json::Object({{"accounts", key.Accounts}, {"world", key.World}, {"houses", std::move(houses)}}).Write() + "\n";
}

// So many strangers can't fill the disk. Whoever has been away longest loses first, but nobody loses a house that stands in an
// open world.
void LandRegister::DropOldest() {
    constexpr size_t Most = 200'000;  // things
    // A house of 20 things counts as 25, so 8,000 of them make 200,000 and all stay. With one
    // more, the oldest that may go is dropped.
    constexpr size_t OfAHouse = 5;    // things that take as much room in the file as what else is said of a house
    struct Candidate {
        double SeenAt;
        World* In;
        int32_t Owner;
    };
    size_t sum = 0;
    std::vector<Candidate> candidates;
    for (auto& [key, world] : worlds_) {
        for (const auto& [owner, house] : world.Houses) {
            sum += house.Things.size() + OfAHouse;
            // Houses that must stay still count in the sum, so it can remain above the limit when
            // all candidates are gone.
            if (!world.Place || !house.Plot) candidates.push_back({house.SeenAt, &world, owner});
        }
    }
    if (sum <= Most) return;
    std::ranges::sort(candidates, {}, &Candidate::SeenAt);
    for (const Candidate& each : candidates) {
        sum -= each.In->Houses[each.Owner].Things.size() + OfAHouse;
        each.In->Houses.erase(each.Owner);
        each.In->HasChanged = true;
        if (sum <= Most) return;
    }
}

void LandRegister::Write() {
    if (!hasRead_) return;
    DropOldest();
    size_t size = 0;
    for (auto& [key, world] : worlds_) {
        // Clears the mark even if the file can't be written: the new line stays in memory, and
        // owesWrite_ recalls the debt. DropOldest has to come before, because it sets marks too.
        if (std::exchange(world.HasChanged, false)) world.Line = LineOf(key, world);
        size += world.Line.size();
    }
    std::string text;
    text.reserve(size);  // it may have megabytes
    for (const auto& [key, world] : worlds_) text += world.Line;
    owesWrite_ = !DataFiles::Write(FileName, text);
    // Success clears it. After a failure a sale stays noted, and the next BeforeSaving writes
    // again.
    hasSold_ &= owesWrite_;
}

}  // namespace game
