/*
 * Defines how the kinds of field values are written as text and JSON, read back, compared, copied
 * and held to a range. Values arrive as untyped pointers: WithNumber turns a number kind back into
 * a C++ type, and containers reach their parts through access tables and leave them to the
 * FieldType they were made with, so a list of records recurses through List and Record into the
 * record's fields. JSON comes from a second base, JsonForm, which containers offer only when their
 * parts have it. The factories below keep the types for the whole run, and FieldEditing uses the
 * same classes to edit single values.
 */
#include "engine/scene/FieldTypes.h"

#include "engine/base/ColorText.h"
#include "engine/scene/FieldEditing.h"
#include "engine/scene/SourceLine.h"
#include "engine/scene/fields/JsonForm.h"
#include "engine/scene/fields/Plain.h"
#include "engine/scene/files/Content.h"

#include <algorithm>
#include <charconv>
#include <memory>
#include <utility>

namespace engine::detail {

namespace {

// Calls `function` with a zero of the C++ type that `kind` stands for. The callers pass generic
// lambdas that use just the type N, so one body serves ten kinds. The lambda must return the same
// type for all of them, because the result is deduced. Double stands behind the switch, so that
// every path returns.
template <typename Function>
auto WithNumber(NumberKind kind, Function function) {
    switch (kind) {
        case NumberKind::Int8:
            return function(int8_t());
        case NumberKind::UInt8:
            return function(uint8_t());
        case NumberKind::Int16:
            return function(int16_t());
        case NumberKind::UInt16:
            return function(uint16_t());
        case NumberKind::Int32:
            return function(int32_t());
        case NumberKind::UInt32:
            return function(uint32_t());
        case NumberKind::Int64:
            return function(int64_t());
        case NumberKind::UInt64:
            return function(uint64_t());
        case NumberKind::Float:
            return function(float());
        case NumberKind::Double:
            break;
    }
    return function(double());
}

// Gives "float" for one and "3 floats" for three. Integers of all widths share a name. Numbers
// also uses it to say what a misfit should have been.
std::string NumbersName(NumberKind kind, int count) {
    const std::string name = kind == NumberKind::Float ? "float" : kind == NumberKind::Double ? "double" : "integer";
    return count == 1 ? name : fmt::format("{} {}s", count, name);
}

// Moves what was read into `value` and tells whether there was something; an empty `read` leaves
// the value as it was.
template <typename T>
bool Take(T& value, std::optional<T> read) {
    if (read) value = std::move(*read);
    return read.has_value();
}

// Null leaves the number as it is: what is not finite is written that way.
template <typename N>
bool ReadNumber(N& number, const Json& json) {
    if (json.IsNull()) return true;
    if constexpr (std::is_same_v<N, float>) {
        return Take(number, json.AsFloat());
    } else if constexpr (std::is_same_v<N, double>) {
        return Take(number, json.AsDouble());
    } else {
        const std::optional<int64_t> read = json.AsInt64();
        // A uint8_t refuses 300 and a uint32_t refuses -1. 64-bit kinds skip the check, since the
        // largest uint64_t arrives as -1 and the cast below brings it back.
        const bool fits = read && (sizeof(N) == sizeof(int64_t) || std::in_range<N>(*read));  // Json keeps all 64 bits, signed
        if (fits) number = static_cast<N>(*read);
        return fits;
    }
}

// The nearest float to an end of the range may lie beyond it, like that to 1.2, and is the end for all who write it.
template <typename N>
bool IsWithin(N number, double min, double max) {
    // For integers the end stays a double: an infinite end, or 1000 for an int8_t, has no value of
    // that type to be cast to.
    const auto end = [](double value) {
        return std::is_floating_point_v<N> ? static_cast<double>(static_cast<N>(value)) : value;
    };
    // What is not a number fails both comparisons and so counts as outside.
    return number >= end(min) && number <= end(max);
}

constexpr std::string_view ColorExample = "a colour such as #F2C230 or 0.95 0.76 0.19 1";

// One to four numbers of the same kind, side by side in memory: a single field, a vector, a
// rotation or a colour. The buffer in Load sets the upper limit of four.
class Numbers : public FieldType, public JsonForm {
public:
    // `name` has been moved into the base by the time expected_ is made, which is why that is
    // filled from the base's Name.
    Numbers(Kind kind, std::string name, NumberKind number, int count)
        : FieldType(kind, std::move(name), count == 1),
          number_(number),
          count_(count),
          expected_(kind == Kind::Color ? ColorExample : Name) {}

    void Save(const void* value, const void*, TextWriter& out) const override {
        WithNumber(number_, [&]<typename N>(N) {
            for (int i = 0; i < count_; ++i) out.Number(static_cast<const N*>(value)[i]);
        });
    }
    // Reads into a buffer first, so that "1 2 x" for three numbers leaves the old value whole
    // instead of changing two of them.
    bool Load(void* value, TextReader& in) const override {
        return WithNumber(number_, [&]<typename N>(N) {
            N numbers[4];
            for (int i = 0; i < count_; ++i) {
                if (!in.Number(numbers[i], expected_)) return false;
                // Refused here because it would be unequal even to itself and lie outside of every
                // range.
                if (std::isnan(numbers[i])) return in.Report("'nan' is not a number");
            }
            std::copy_n(numbers, count_, static_cast<N*>(value));
            return true;
        });
    }
    // Compares exactly, without tolerance. 0 equals -0.
    bool Equal(const void* a, const void* b) const override {
        return WithNumber(number_, [&]<typename N>(N) {
            return std::equal(static_cast<const N*>(a), static_cast<const N*>(a) + count_, static_cast<const N*>(b));
        });
    }
    void Assign(void* target, const void* source) const override {
        WithNumber(number_,
                   [&]<typename N>(N) { std::copy_n(static_cast<const N*>(source), count_, static_cast<N*>(target)); });
    }
    // Holds each number to the range by itself and tells whether one was outside: with 0 to 1, the
    // numbers 2, 0.5, -1 become 1, 0.5, 0.
    bool Clamp(void* value, double min, double max) const override {
        return WithNumber(number_, [&]<typename N>(N) {
            bool outside = false;
            for (N* number = static_cast<N*>(value); number != static_cast<N*>(value) + count_; ++number) {
                if (IsWithin(*number, min, max)) continue;
                *number = static_cast<N>(*number > max ? max : min);  // also for what is not a number
                outside = true;
            }
            return outside;
        });
    }
    // One number is written bare, several as an object with a member for each, such as x, y and z.
    // Read expects the same two shapes.
    Json Write(const void* value) const override {
        return WithNumber(number_, [&]<typename N>(N) {
            const N* numbers = static_cast<const N*>(value);
            if (count_ == 1) return Json(*numbers);
            Json json = Json::Object();
            for (int i = 0; i < count_; ++i) json.Set(PartName(i), numbers[i]);
            return json;
        });
    }
    bool Read(void* value, const Json& json) const override {
        return WithNumber(number_, [&]<typename N>(N) {
            N* numbers = static_cast<N*>(value);
            if (count_ == 1) return ReadNumber(*numbers, json);
            bool fits = json.IsObject();
            // `&=` goes on after a misfit, so the other numbers are still taken although the
            // result is false. Who needs all or nothing reads into a trial instance first, as
            // FromJson does for a whole type.
            for (int i = 0; i < count_; ++i) fits &= ReadNumber(numbers[i], json[PartName(i)]);
            return fits;
        });
    }

protected:
    // Index 2 gives "b" for a colour and "z" otherwise. The index must be below 4.
    std::string_view PartName(int index) const {
        return std::string_view(What == Kind::Color ? "rgba" : "xyzw").substr(index, 1);
    }

    const NumberKind number_;
    const int count_;
    std::string expected_;  // what a misfit should have been
};

// Four numbers from 0 to 1, or "#RRGGBB" as colours are written elsewhere.
class ColorNumbers final : public Numbers {
public:
    ColorNumbers() : Numbers(Kind::Color, "color", NumberKind::Float, 4) {}

    bool Load(void* value, TextReader& in) const override {
        // Rest() looks ahead without taking anything, so Numbers::Load still finds the first of
        // the four numbers.
        if (!in.Rest().starts_with('#')) return Numbers::Load(value, in);
        const std::string_view word = in.Word();
        const std::optional<Color> color = ReadHexColor(word);
        // A word that is no colour leaves the old one in place.
        if (!color) return in.Misfit(word, ColorExample);
        *static_cast<Color*>(value) = *color;
        return true;
    }
};

// An enum, kept in memory as its underlying number. The number is the index into `choices_`, where
// an empty text marks a value without a name. The names are not copied, so what the span points to
// must live as long as the type, which is the whole run.
class Enumeration final : public Numbers {
public:
    Enumeration(std::string_view name, NumberKind number, std::span<const std::string_view> choices)
        : Numbers(Kind::Enum, std::string(name), number, 1), choices_(choices) {
        // With their numbers, since several values of a set are written as the sum of them.
        expected_.clear();
        // The choices "None", "" and "Fast" give "None (0), Fast (2), or a number".
        for (size_t choice = 0; choice < choices.size(); ++choice)
            if (!choices[choice].empty()) expected_ += fmt::format("{} ({}), ", choices[choice], choice);
        expected_ += "or a number";
    }

    // By name, where the number has one.
    void Save(const void* value, const void* basis, TextWriter& out) const override {
        // A negative number becomes a huge unsigned one here, lies beyond the names and is thus
        // written as a number.
        const uint64_t number =
            WithNumber(number_, [&]<typename N>(N) { return static_cast<uint64_t>(*static_cast<const N*>(value)); });
        if (number < choices_.size() && !choices_[number].empty()) out.Word(choices_[number]);
        else Numbers::Save(value, basis, out);
    }
    bool Load(void* value, TextReader& in) const override {
        // The word is looked up before it is taken, because Numbers::Load has to read it by itself
        // when it turns out to be a number.
        const std::string_view rest = in.Rest(), word = rest.substr(0, rest.find(' '));
        const auto choice = std::ranges::find(choices_, word);
        // The empty word is asked for first: it would match the empty text of a value without a
        // name.
        if (word.empty() || choice == choices_.end()) {
            // Anything built from other characters is taken for a misspelt name and answered with
            // the list of names, which helps more than a complaint about a number.
            const bool isNumber = !word.empty() && word.find_first_not_of("+-.0123456789") == std::string_view::npos;
            return isNumber ? Numbers::Load(value, in) : in.Misfit(in.Word(), PossibleWords());
        }
        in.Word();
        // The place in the list is the value: the third name means 2.
        const auto number = choice - choices_.begin();
        WithNumber(number_, [&]<typename N>(N) { *static_cast<N*>(value) = static_cast<N>(number); });
        return true;
    }
    std::span<const std::string_view> Choices() const override { return choices_; }

private:
    // With their numbers, since several values of a set are typed as the sum of them.
    std::string PossibleWords() const {
        std::string words;
        for (size_t number = 0; number < choices_.size(); ++number)
            if (!choices_[number].empty()) words += fmt::format("{} ({}), ", choices_[number], number);
        return words + "or a number";
    }

    std::span<const std::string_view> choices_;
};

// A float that is written in another unit than it is kept in. Text, JSON and the range use the
// shown unit, memory the kept one: 36 km/h is kept as 10, degrees as radians, and a distance of 5
// metres as its square, 25. Kept and Shown convert between the two and have to stay each other's
// reverse.
class Measured final : public Plain<float>, public JsonForm {
public:
    explicit Measured(Measure measure) : Plain(Kind::Real, "float", true), measure_(measure) {}

    void Save(const void* value, const void*, TextWriter& out) const override {
        out.Number(Shown(*static_cast<const float*>(value)));
    }
    // Reads into a local first, so that a misfit leaves the kept value alone.
    bool Load(void* value, TextReader& in) const override {
        float shown = 0;
        if (!in.Number(shown, Name)) return false;
        *static_cast<float*>(value) = Kept(shown);
        return true;
    }
    bool Clamp(void* value, double min, double max) const override {
        // The range is in the shown unit, so the value is converted before it is compared. With at
        // most 90 degrees, 2 radians show as about 114.6 and become the radians of 90. What is not
        // a number goes to `min`.
        const float shown = Shown(*static_cast<float*>(value));
        if (IsWithin(shown, min, max)) return false;
        *static_cast<float*>(value) = Kept(static_cast<float>(shown > max ? max : min));
        return true;
    }
    Json Write(const void* value) const override { return Shown(*static_cast<const float*>(value)); }
    bool Read(void* value, const Json& json) const override {
        const std::optional<float> shown = json.AsFloat();
        if (shown) *static_cast<float*>(value) = Kept(*shown);
        // Null passes and changes nothing, as in ReadNumber.
        return shown || json.IsNull();
    }

private:
    // From the shown unit to the kept one. Metres come out of the switch to be squared.
    float Kept(float shown) const {
        switch (measure_) {
            case Measure::KmPerHour:
                return shown / 3.6f;
            case Measure::Degrees:
                return shown * DegreesToRadians;
            case Measure::Metres:
                break;
        }
        return shown * shown;
    }
    // The number with the fewest digits that means the value.
    float Shown(float kept) const {
        // Undoes Kept, but rounding may leave a little too much or too little, such as 30.000002
        // for 30 degrees. The loop below gets rid of that.
        const float exact = measure_ == Measure::KmPerHour ? kept * 3.6f
                            : measure_ == Measure::Degrees ? kept * RadiansToDegrees
                                                           : std::sqrt(kept);
        // Tries 1 digit, then 2, up to 8. For 30 degrees the first try, "3e+01", is read as 30 and
        // already means the kept value, so 30 is what gets written.
        for (int digits = 1; digits < 9; ++digits) {
            char text[32];
            // No zero is put behind the text; `written.out` marks its end for from_chars.
            const auto written = fmt::format_to_n(text, sizeof text, "{:.{}g}", exact, digits);
            float rounded = exact;
            std::from_chars(text, written.out, rounded);
            // Compared after the way back through Kept, so that a shortened number loads as
            // exactly the float that was saved.
            if (Kept(rounded) == kept) return rounded;
        }
        // Reached when 8 digits do not suffice, and by what is not a number, which never equals
        // itself.
        return exact;
    }

    const Measure measure_;
};

class Bool final : public Plain<bool>, public JsonForm {
public:
    Bool() : Plain(Kind::Bool, "bool", true) {}
    void Save(const void* value, const void*, TextWriter& out) const override {
        out.Word(*static_cast<const bool*>(value) ? "true" : "false");
    }
    bool Load(void* value, TextReader& in) const override { return ReadWord(*static_cast<bool*>(value), in); }
    // Static and without the untyped pointer, so that BoolList can read its words with it too.
    static bool ReadWord(bool& value, TextReader& in) {
        const std::string_view word = in.Word();
        // The words must match exactly: "True" and "1" are misfits and leave `value` alone.
        if (word != "true" && word != "false") return in.Misfit(word, "true or false");
        value = word == "true";
        return true;
    }
    Json Write(const void* value) const override { return *static_cast<const bool*>(value); }
    bool Read(void* value, const Json& json) const override { return Take(*static_cast<bool*>(value), json.AsBool()); }
};

// Its elements have no addresses.
class BoolList final : public Plain<std::vector<bool>>, public JsonForm {
public:
    // std::vector<bool> packs its elements into bits. ListAccess::At has to return a pointer to an
    // element, so List cannot serve here and the elements are copied through a local bool.
    BoolList() : Plain(Kind::List, "list of bool") {}
    void Save(const void* value, const void*, TextWriter& out) const override {
        for (const bool element : *static_cast<const std::vector<bool>*>(value)) out.Word(element ? "true" : "false");
    }
    // One wrong word refuses the whole line and the old list stays. List differs: it empties its
    // list first and keeps what it read before the misfit.
    bool Load(void* value, TextReader& in) const override {
        std::vector<bool> read;
        while (!in.AtEnd()) {
            bool element = false;
            if (!Bool::ReadWord(element, in)) return false;
            read.push_back(element);
        }
        *static_cast<std::vector<bool>*>(value) = std::move(read);
        return true;
    }
    Json Write(const void* value) const override {
        const auto& list = *static_cast<const std::vector<bool>*>(value);
        return Json::Array({list.begin(), list.end()});
    }
    bool Read(void* value, const Json& json) const override {
        auto& list = *static_cast<std::vector<bool>*>(value);
        // Emptied before the items are checked, so after a misfit the list holds those that came
        // before it.
        list.clear();
        for (const Json& item : json.Items()) {
            if (!item.AsBool()) return false;
            list.push_back(*item.AsBool());
        }
        // Asked at the end, so that something without items that is no array does not pass for an
        // empty list.
        return json.IsArray();
    }
};

class Text final : public Plain<std::string>, public JsonForm {
public:
    Text() : Plain(Kind::Text, "text", true) {}
    void Save(const void* value, const void*, TextWriter& out) const override {
        out.Quoted(*static_cast<const std::string*>(value));
    }
    bool Load(void* value, TextReader& in) const override {
        // With nothing left on the line the old text stays.
        if (in.AtEnd()) return in.Misfit({}, "a text");
        *static_cast<std::string*>(value) = in.Word();
        return true;
    }
    Json Write(const void* value) const override { return *static_cast<const std::string*>(value); }
    bool Read(void* value, const Json& json) const override { return Take(*static_cast<std::string*>(value), json.AsText()); }
};

// A list of any container that a ListAccess can count, resize and index. Elements of one word
// stand behind each other on the field's own line; others get an item each on the lines below.
// Saving, comparing, clamping and the rest go through the elements in order and leave the work to
// their type.
class List final : public FieldType, public JsonForm {
public:
    List(const FieldType& element, const ListAccess& access)
        : FieldType(Kind::List, "list of " + element.Name), element_(element), access_(access) {}

    void Save(const void* value, const void*, TextWriter& out) const override {
        // The access table takes pointers that are not const; nothing is changed through this one.
        void* list = const_cast<void*>(value);
        const size_t count = access_.Count(list);
        out.Indent();
        for (size_t i = 0; i < count; ++i) {
            if (!element_.OneWord) out.Item();
            // Null as the basis: an element has no counterpart in the defaults, so it is written
            // without one.
            element_.Save(access_.At(list, i), nullptr, out);
            if (!element_.OneWord) out.EndItem();
        }
        out.Unindent();
    }
    bool Load(void* list, TextReader& in) const override {
        // Emptied first, so that the elements start from default values and not from what the list
        // held before.
        access_.Resize(list, 0);
        size_t count = 0;
        if (element_.OneWord) {
            while (!in.AtEnd()) {
                // Grows before reading, because the element is read in place. At is asked again
                // after each Resize, which may move the elements.
                access_.Resize(list, ++count);
                // Takes the element that failed off again. Those before it stay, although the
                // result is false.
                if (!element_.Load(access_.At(list, count - 1), in)) return access_.Resize(list, count - 1), false;
            }
        }
        // An item that does not fit keeps its place, with default values.
        for (auto items = in.Below(); in.Next(items);) {
            // Lines that are not items are passed over without adding an element.
            if (!in.Item()) continue;
            access_.Resize(list, ++count);
            element_.Load(access_.At(list, count - 1), in);
        }
        return true;
    }
    // Lists are equal when they have the same length and equal elements in the same order.
    bool Equal(const void* a, const void* b) const override {
        void* left = const_cast<void*>(a);
        void* right = const_cast<void*>(b);
        const size_t count = access_.Count(left);
        if (count != access_.Count(right)) return false;
        for (size_t i = 0; i < count; ++i) {
            if (!element_.Equal(access_.At(left, i), access_.At(right, i))) return false;
        }
        return true;
    }
    void Assign(void* target, const void* source) const override {
        const size_t count = access_.Count(source);
        // Elements that are there already are overwritten in place, so assigning a list to itself
        // changes nothing. Dictionaries and optionals empty the target first and need a check for
        // that case.
        access_.Resize(target, count);
        for (size_t i = 0; i < count; ++i) element_.Assign(access_.At(target, i), access_.At(const_cast<void*>(source), i));
    }
    bool HasReferences() const override { return element_.HasReferences(); }
    // Changes the references in place; the length and order of the list stay.
    void MapReferences(void* list, const ReferenceMap& map) const override {
        for (size_t i = 0, count = access_.Count(list); i < count; ++i) element_.MapReferences(access_.At(list, i), map);
    }
    // The range of a list field holds for its elements one by one. `|=` goes on after the first
    // that was outside, so the rest are clamped as well.
    bool Clamp(void* list, double min, double max) const override {
        bool outside = false;
        for (size_t i = 0, count = access_.Count(list); i < count; ++i)
            outside |= element_.Clamp(access_.At(list, i), min, max);
        return outside;
    }
    // Of gives null for a list whose elements have no JSON, such as references. Write and Read
    // rely on this and use Of(element_) without asking again, so they may be called only on what
    // Of returned.
    bool AreItsPartsJson() const override { return Of(element_); }
    Json Write(const void* list) const override {
        Json json = Json::Array();
        for (size_t i = 0, count = access_.Count(list); i < count; ++i)
            json.Add(Of(element_)->Write(access_.At(const_cast<void*>(list), i)));
        return json;
    }
    bool Read(void* list, const Json& json) const override {
        // To 0 and then to the full size, so that the elements are fresh ones. After a misfit the
        // list keeps its new length, with default values behind the place of the misfit.
        access_.Resize(list, 0);
        access_.Resize(list, json.Items().size());
        for (size_t i = 0; i < json.Items().size(); ++i) {
            if (!Of(element_)->Read(access_.At(list, i), json.Items()[i])) return false;
        }
        return json.IsArray();
    }

    const FieldType& Element() const { return element_; }
    const ListAccess& Access() const { return access_; }

private:
    const FieldType& element_;
    const ListAccess access_;
};

// A curve, written as the list of its keys. The work is left to a List of four floats each. Both
// ways of reading fill a separate vector first and build a new Curve from it, so a misfit reported
// by the list leaves the old curve in place.
class CurveText final : public Plain<Curve>, public JsonForm {
public:
    CurveText() : Plain(Kind::Curve, "curve") {}
    // A line for each key: time, value, slope before, slope after.
    void Save(const void* value, const void*, TextWriter& out) const override {
        Keys().Save(&static_cast<const Curve*>(value)->Keys(), nullptr, out);
    }
    bool Load(void* value, TextReader& in) const override {
        std::vector<CurveKey> keys;
        if (!Keys().Load(&keys, in)) return false;
        // A key whose time is not a number has no place on the curve, so it is dropped and the
        // others are kept.
        std::erase_if(keys, [](const CurveKey& key) { return std::isnan(key.Time); });
        *static_cast<Curve*>(value) = Curve(std::move(keys));
        return true;
    }
    Json Write(const void* value) const override { return Of(Keys())->Write(&static_cast<const Curve*>(value)->Keys()); }
    bool Read(void* value, const Json& json) const override {
        std::vector<CurveKey> keys;
        if (!Of(Keys())->Read(&keys, json)) return false;
        *static_cast<Curve*>(value) = Curve(std::move(keys));
        return true;
    }

private:
    // Treats a CurveKey as four floats side by side. Its members must therefore stay four floats,
    // in the order of time, value, slope before and slope after. The type is made at the first use
    // and shared by all curves.
    static const FieldType& Keys() {
        static const FieldType& type = MakeListType(
            NumbersType(NumberKind::Float, 4),
            {
                [](const void* list) { return static_cast<const std::vector<CurveKey>*>(list)->size(); },
                [](void* list, size_t count) { static_cast<std::vector<CurveKey>*>(list)->resize(count); },
                [](void* list, size_t index) -> void* { return static_cast<std::vector<CurveKey>*>(list)->data() + index; },
            });
        return type;
    }
};

// A dictionary that a DictionaryAccess can count, index, clear and add to. Keys and values each
// have a type of their own, which does the reading and writing of that half of an entry.
class DictionaryText final : public FieldType, public JsonForm {
public:
    DictionaryText(const FieldType& key, const FieldType& value, const DictionaryAccess& access)
        : FieldType(Kind::Dictionary, fmt::format("dictionary from {} to {}", key.Name, value.Name)),
          key_(key),
          value_(value),
          access_(access) {}

    // "- key = value", in order. Entries whose key was destroyed are left out.
    void Save(const void* dictionary, const void*, TextWriter& out) const override {
        out.Indent();
        for (size_t i = 0, count = access_.Count(dictionary); i < count; ++i) {
            const EntryParts entry = At(dictionary, i);
            // The same test as in Assign and Load, so an entry without a key is neither written
            // nor copied nor read.
            if (key_.IsNull(entry.Key)) continue;
            out.Item();
            key_.Save(entry.Key, nullptr, out);
            out.Word("=");
            value_.Save(entry.Value, nullptr, out);
            out.EndItem();
        }
        out.Unindent();
    }
    bool Load(void* dictionary, TextReader& in) const override {
        // Entries from before do not survive, even if no line can be read.
        access_.Clear(dictionary);
        for (auto items = in.Below(); in.Next(items);) {
            if (!in.Item()) continue;
            // The parts are filled inside the callback, and its result tells Add whether the entry
            // is to be kept. Key, "=" and value are taken in the order in which Save writes them.
            access_.Add(dictionary, [&](EntryParts fresh) {
                if (!key_.Load(fresh.Key, in)) return false;
                if (key_.IsNull(fresh.Key)) return in.Report("an entry without a key is left out");
                const std::string_view equals = in.Word();
                if (equals != "=") return in.Misfit(equals, "'=' behind the key");
                // The result is ignored: a value that does not fit leaves the entry in, since its
                // key is known.
                value_.Load(fresh.Value, in);
                return true;
            });
        }
        return true;
    }
    // Compares entry by entry at the same index, so the order in which the access gives them
    // counts as well.
    bool Equal(const void* a, const void* b) const override {
        const size_t count = access_.Count(a);
        if (count != access_.Count(b)) return false;
        for (size_t i = 0; i < count; ++i) {
            const EntryParts left = At(a, i), right = At(b, i);
            if (!key_.Equal(left.Key, right.Key) || !value_.Equal(left.Value, right.Value)) return false;
        }
        return true;
    }
    void Assign(void* target, const void* source) const override {
        // Clearing the target would otherwise empty the source with it.
        if (target == source) return;
        access_.Clear(target);
        for (size_t i = 0, count = access_.Count(source); i < count; ++i) {
            const EntryParts entry = At(source, i);
            // An entry whose key was destroyed is not carried over, so a copy may be shorter than
            // its source.
            if (key_.IsNull(entry.Key)) continue;
            access_.Add(target, [&](EntryParts fresh) {
                key_.Assign(fresh.Key, entry.Key);
                value_.Assign(fresh.Value, entry.Value);
                return true;
            });
        }
    }
    bool HasReferences() const override { return key_.HasReferences() || value_.HasReferences(); }
    void MapReferences(void* dictionary, const ReferenceMap& map) const override {
        for (size_t i = 0, count = access_.Count(dictionary); i < count; ++i) {
            const EntryParts entry = At(dictionary, i);
            key_.MapReferences(entry.Key, map);
            value_.MapReferences(entry.Value, map);
        }
        // The keys were changed in place, which may upset a container that is arranged by them.
        // KeysChanged lets it set that right. It comes after the loop, because moving entries in
        // between would make the indices skip some of them.
        if (access_.KeysChanged && key_.HasReferences()) access_.KeysChanged(dictionary);
    }
    bool AreItsPartsJson() const override { return Of(key_) && Of(value_); }
    Json Write(const void* dictionary) const override {
        // Two arrays side by side, since a key need not be a text as a JSON member's name must be:
        // {"keys": ["a", "b"], "values": [1, 2]}.
        Json keys = Json::Array(), values = Json::Array();
        for (size_t i = 0, count = access_.Count(dictionary); i < count; ++i) {
            keys.Add(Of(key_)->Write(At(dictionary, i).Key));
            values.Add(Of(value_)->Write(At(dictionary, i).Value));
        }
        return Json::Object({{"keys", std::move(keys)}, {"values", std::move(values)}});
    }
    bool Read(void* dictionary, const Json& json) const override {
        const std::span<const Json> keys = json["keys"].Items(), values = json["values"].Items();
        // The equal sizes are needed below, where one index runs through both arrays.
        bool fits = json.IsObject() && keys.size() == values.size();
        access_.Clear(dictionary);
        // Ends at the first misfit. The entries before it stay in the dictionary, which was
        // emptied in any case.
        for (size_t i = 0; fits && i < keys.size(); ++i) {
            access_.Add(dictionary, [&](EntryParts fresh) {
                // An assignment, not a comparison: the result goes to Add and also ends the loop.
                return fits = Of(key_)->Read(fresh.Key, keys[i]) && Of(value_)->Read(fresh.Value, values[i]);
            });
        }
        return fits;
    }

private:
    EntryParts At(const void* dictionary, size_t index) const { return access_.At(const_cast<void*>(dictionary), index); }
    const FieldType& key_;
    const FieldType& value_;
    const DictionaryAccess access_;
};

// A value that may be absent. OptionalAccess::Value gives null when it is, and Emplace makes a
// fresh value to read or copy into.
class Optional final : public FieldType, public JsonForm {
public:
    Optional(const FieldType& value, const OptionalAccess& access)
        : FieldType(Kind::Optional, "optional " + value.Name), value_(value), access_(access) {}

    void Save(const void* optional, const void*, TextWriter& out) const override {
        if (const void* value = access_.Value(optional)) {
            value_.Save(value, nullptr, out);
        } else {
            out.Word("absent");
        }
    }
    bool Load(void* optional, TextReader& in) const override {
        access_.Reset(optional);
        // Compared with the whole rest of the line, so "absent" with more behind it is left to the
        // value's type.
        if (in.Rest() == "absent") return in.Word(), true;
        if (value_.Load(access_.Emplace(optional), in)) return true;
        // After a misfit it is absent; neither the old value nor a half-read one stays.
        access_.Reset(optional);
        return false;
    }
    bool Equal(const void* a, const void* b) const override {
        const void* left = access_.Value(a);
        const void* right = access_.Value(b);
        // With one side missing, the pointers are equal only if both are null, which means that
        // both are absent.
        return left && right ? value_.Equal(left, right) : left == right;
    }
    void Assign(void* target, const void* source) const override {
        // The Reset below would destroy the value that is to be copied.
        if (target == source) return;
        access_.Reset(target);
        if (const void* value = access_.Value(source)) value_.Assign(access_.Emplace(target), value);
    }
    bool HasReferences() const override { return value_.HasReferences(); }
    void MapReferences(void* optional, const ReferenceMap& map) const override {
        if (const void* value = access_.Value(optional)) value_.MapReferences(const_cast<void*>(value), map);
    }
    bool Clamp(void* optional, double min, double max) const override {
        const void* value = access_.Value(optional);
        // An absent value is never outside of the range.
        return value && value_.Clamp(const_cast<void*>(value), min, max);
    }
    bool AreItsPartsJson() const override { return Of(value_); }
    Json Write(const void* optional) const override {
        const void* value = access_.Value(optional);
        return value ? Of(value_)->Write(value) : Json();
    }
    bool Read(void* optional, const Json& json) const override {
        access_.Reset(optional);
        // Null makes it absent, whereas a plain number takes null as leave to stay as it is.
        return json.IsNull() || Of(value_)->Read(access_.Emplace(optional), json);
    }

private:
    const FieldType& value_;
    const OptionalAccess access_;
};

// A reference to an object, which may be empty. It has no JsonForm, so JSON passes over such
// fields, and over lists, dictionaries and optionals of them. How an object is named in text is up
// to the SaveReference and FindReference of the writer and reader.
class Reference final : public FieldType {
public:
    Reference(std::string_view target, const ReferenceAccess& access)
        : FieldType(Kind::Reference, fmt::format("reference to {}", target), true), access_(access) {}

    void Save(const void* reference, const void*, TextWriter& out) const override {
        Object* target = access_.Get(reference);
        // Without SaveReference a writer has no way to name the object, and even a set reference
        // comes out as "none".
        if (target && out.SaveReference) {
            out.SaveReference(*target, access_);
        } else {
            out.Word("none");
        }
    }
    bool Load(void* reference, TextReader& in) const override {
        const std::string_view word = in.Word();
        if (word.empty()) return in.Misfit(word, "a reference");
        Object* target = nullptr;
        if (word != "none") {
            // Such a reader still accepts "none", which needs no lookup.
            if (!in.FindReference) return in.Report("nothing can be referred to from here");
            target = in.FindReference(word, access_);
            // Leaves the old reference in place when nothing was found.
            if (!target) return false;
        }
        // Set has the last word: it may turn down an object that was found.
        return access_.Set(reference, target);
    }
    bool Equal(const void* a, const void* b) const override { return access_.Get(a) == access_.Get(b); }
    void Assign(void* target, const void* source) const override { access_.Set(target, access_.Get(source)); }
    bool IsNull(const void* reference) const override { return !access_.Get(reference); }
    bool HasReferences() const override { return true; }
    void MapReferences(void* reference, const ReferenceMap& map) const override {
        Object* target = access_.Get(reference);
        if (!target) return;
        Object* other = map(target);
        // Set is called only when the map gave a different object, so references that it leaves
        // alone are not touched.
        if (other != target) access_.Set(reference, other);
    }
    const ReferenceAccess& Access() const { return access_; }

private:
    const ReferenceAccess access_;
};

// A plain struct with a description of its own. Everything is passed on to its fields, which may
// hold records again.
class Record final : public FieldType, public JsonForm {
public:
    Record(std::string_view name, const TypeInfo* const& info) : FieldType(Kind::Record, std::string(name)), info_(info) {}

    // The basis goes on to SaveFields. The containers above pass null for it, so it is there only
    // for a record that is not inside of one.
    void Save(const void* value, const void* basis, TextWriter& out) const override {
        out.Indent();
        SaveFields(Info(), value, basis, out);
        out.Unindent();
    }
    bool Load(void* value, TextReader& in) const override {
        const std::span<const Field> fields = Info().Fields();
        // Noted before LoadFields, which moves the reader on to later lines. Records without a
        // field of this type skip it.
        if (const auto line = std::ranges::find(fields, &SourceLineType(), &Field::Type); line != fields.end())
            static_cast<SourceLine*>(line->In(value))->Number = in.Line();
        LoadFields(Info(), value, in);
        // True whatever happened to single fields, so one wrong field does not cost a list or an
        // optional the whole record.
        return true;
    }
    bool Equal(const void* a, const void* b) const override {
        return std::ranges::all_of(Info().Fields(),
                                   [=](const Field& field) { return field.Type->Equal(field.In(a), field.In(b)); });
    }
    void Assign(void* target, const void* source) const override {
        for (const Field& field : Info().Fields()) field.Type->Assign(field.In(target), field.In(source));
    }
    bool HasReferences() const override {
        // A record that holds records of its own type asks itself: the answer is that of its other fields.
        if (asking_) return false;
        // For a record with a list of itself, the list asks its element, which is this same
        // object, and gets false instead of asking without end.
        asking_ = true;
        const bool has = std::ranges::any_of(Info().Fields(), [](const Field& field) { return field.Type->HasReferences(); });
        asking_ = false;
        return has;
    }
    void MapReferences(void* value, const ReferenceMap& map) const override {
        for (const Field& field : Info().Fields()) field.Type->MapReferences(field.In(value), map);
    }
    // Looked up at each use, not in the constructor, where the pointer may still be null.
    const TypeInfo& Info() const { return Resolve(info_, Name); }
    Json Write(const void* value) const override { return ToJson(Info(), value); }
    // Reads straight into the value, without a trial. For a record inside another type the trial
    // in FromJson covers this one too.
    bool Read(void* value, const Json& json) const override { return ReadMembers(Info(), value, json); }

private:
    const TypeInfo* const& info_;  // filled in when the record's own .cpp registers it
    mutable bool asking_ = false;
};

// Types live as long as the program.
template <typename T, typename... Arguments>
const FieldType& Keep(Arguments&&... arguments) {
    // The vector is made with `new` and never deleted, so the types can still be used while static
    // objects are destroyed at the end. Each call adds another type.
    static auto& kept = *new std::vector<const T*>;
    return *kept.emplace_back(new T(std::forward<Arguments>(arguments)...));
}

}  // namespace

const FieldType& NumbersType(NumberKind kind, int count) {
    // One slot for each kind and count, so asking twice gives the same object. The count is the
    // index itself and must be from 1 to 4; a new NumberKind needs another row.
    static const FieldType* types[10][5] = {};
    const FieldType*& type = types[static_cast<int>(kind)][count];
    const bool real = kind == NumberKind::Float || kind == NumberKind::Double;
    if (!type)
        type = new Numbers(real ? FieldType::Kind::Real : FieldType::Kind::Integer, NumbersName(kind, count), kind, count);
    return *type;
}
const FieldType& MeasuredType(Measure measure) {
    // In the order of Measure, whose value is the index.
    static const Measured types[] = {Measured(Measure::KmPerHour), Measured(Measure::Degrees), Measured(Measure::Metres)};
    return types[static_cast<size_t>(measure)];
}
const FieldType& ColorType() { return Keep<ColorNumbers>(); }
const FieldType& BoolType() { return Keep<Bool>(); }
const FieldType& TextType() { return Keep<Text>(); }
const FieldType& CurveType() { return Keep<CurveText>(); }
const FieldType& BoolListType() { return Keep<BoolList>(); }
const FieldType& MakeEnumType(std::string_view name, NumberKind kind, std::span<const std::string_view> choices) {
    return Keep<Enumeration>(name, kind, choices);
}
// The element's type is kept by reference and must outlive the list's. Types from these factories
// do. The same holds for the parts of dictionaries and optionals.
const FieldType& MakeListType(const FieldType& element, const ListAccess& access) { return Keep<List>(element, access); }
const FieldType& MakeDictionaryType(const FieldType& key, const FieldType& value, const DictionaryAccess& access) {
    return Keep<DictionaryText>(key, value, access);
}
const FieldType& MakeOptionalType(const FieldType& value, const OptionalAccess& access) {
    return Keep<Optional>(value, access);
}
const FieldType& MakeReferenceType(std::string_view target, const ReferenceAccess& access) {
    return Keep<Reference>(target, access);
}
const FieldType& MakeRecordType(std::string_view name, const TypeInfo* const& info) { return Keep<Record>(name, info); }

}  // namespace engine::detail

namespace engine::FieldEditing {

using detail::List, detail::Record, detail::Reference;

std::string TextOf(const FieldType& type, const void* value) {
    // A text is given bare, without the quotes that Save would put around it. Parse takes it back
    // the same way.
    if (type.What == FieldType::Kind::Text) return *static_cast<const std::string*>(value);
    TextWriter out;
    type.Save(value, nullptr, out);
    // Drops the space that the writer may have put before the first word.
    return out.Text().substr(out.Text().starts_with(' '));
}

bool Parse(const FieldType& type, void* value, std::string_view text, std::string name) {
    if (type.What == FieldType::Kind::Text) return *static_cast<std::string*>(value) = text, true;
    // For "5" the reader sees "= 5": Next goes to the line, Word takes the "=", and Load finds the
    // 5.
    const std::string line = fmt::format("= {}", text);  // the reader skips an empty line
    TextReader in(line, std::move(name));
    auto lines = in.Everything();
    in.Next(lines);
    in.Word();
    // Kept before the reader moves on, since what is left over brings a warning but does not
    // change the result.
    const bool fits = type.Load(value, in);
    in.Next(lines);  // warns of what is left over
    return fits;
}

const TypeInfo* RecordOf(const FieldType& type) {
    const auto* record = dynamic_cast<const Record*>(&type);
    return record ? &record->Info() : nullptr;
}

// Null for what is no List, and that includes BoolList, although its kind is Kind::List as well.
// So ask here, and not by the kind, before using the functions below.
const FieldType* ElementOf(const FieldType& type) {
    const auto* list = dynamic_cast<const List*>(&type);
    return list ? &list->Element() : nullptr;
}

// The cast is to a reference and throws std::bad_cast when the type is no List. ElementAt and
// Resize cast the same way.
size_t CountOf(const FieldType& type, const void* list) { return dynamic_cast<const List&>(type).Access().Count(list); }

void* ElementAt(const FieldType& type, void* list, size_t index) {
    // Null from the end of the list on. The pointer is good until the list is resized.
    return index < CountOf(type, list) ? dynamic_cast<const List&>(type).Access().At(list, index) : nullptr;
}

void Resize(const FieldType& type, void* list, size_t count) { dynamic_cast<const List&>(type).Access().Resize(list, count); }

Object* TargetOf(const FieldType& type, const void* reference) {
    return dynamic_cast<const Reference&>(type).Access().Get(reference);
}

bool Refer(const FieldType& type, void* reference, SceneObject* object) {
    const auto set = [&](Object* target) { return dynamic_cast<const Reference&>(type).Access().Set(reference, target); };
    // Offers the object itself first and then its components in order. any_of stops at the first
    // that Set accepts, so with several that fit the foremost one is taken; false means that none
    // did.
    return set(object) || std::ranges::any_of(object->Components(), set);
}

}  // namespace engine::FieldEditing
