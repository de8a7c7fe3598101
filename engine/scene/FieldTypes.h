/*
 * Finds the FieldType for a C++ type at compile time. FieldTypeOf asks FieldTypeFor, whose
 * specializations pick a Make function or a ready type; those for lists, dictionaries and
 * optionals first ask FieldTypeOf for what they hold, so nested types are resolved from the inside
 * out. What differs between C++ types is passed along as small tables of functions on void
 * pointers. Each such function casts back to the type it was compiled for, so a pointer must go
 * only to the FieldType of its own type.
 */
#pragma once

#include "engine/base/Curve.h"
#include "engine/base/Dictionary.h"
#include "engine/scene/Assets.h"
#include "engine/scene/Fields.h"
#include "engine/scene/SerializableDictionary.h"

#include <optional>
#include <vector>

// The C++ types that fields may have. They are type-erased: FieldTypes.cpp does the work, and only a few accessors are compiled
// for each type.
namespace engine::detail {

// Numbers side by side: a float, an int, a vector, a rotation (x y z w).
enum class NumberKind : uint8_t { Int8, UInt8, Int16, UInt16, Int32, UInt32, Int64, UInt64, Float, Double };
const FieldType& NumbersType(NumberKind kind, int count);

// Integers are found by size and sign, so the order of NumberKind matters. For uint16_t the size 2
// has one trailing zero bit, and 1 * 2 + 1 = 3 is UInt16; for a four-byte int, 2 * 2 + 0 = 4 is
// Int32. A kind put in among the integers would shift those after it.
template <typename T>
constexpr NumberKind NumberKindOf() {
    if constexpr (std::is_same_v<T, float>) return NumberKind::Float;
    else if constexpr (std::is_same_v<T, double>) return NumberKind::Double;
    else return static_cast<NumberKind>(std::countr_zero(sizeof(T)) * 2 + std::is_unsigned_v<T>);
}

// How a list is reached without knowing its element type. Resize may move the elements, so
// pointers from At must be fetched again after it.
struct ListAccess {
    size_t (*Count)(const void* list);
    void (*Resize)(void* list, size_t count);  // new elements have their defaults
    void* (*At)(void* list, size_t index);
};
// Addresses of the two halves of one entry. They point into the entry and own nothing, so they
// last only as long as it stays in place.
struct EntryParts {
    void* Key;
    void* Value;
};
template <typename Key, typename Value>
EntryParts Split(std::pair<Key, Value>& entry) {
    return {&entry.first, &entry.second};
}
using FillEntry = std::function<bool(EntryParts fresh)>;
// How a dictionary is reached without knowing its types. Entries are numbered from 0 to Count - 1.
// Add lends `fill` a fresh entry outside the dictionary and stores it only afterwards.
struct DictionaryAccess {
    size_t (*Count)(const void* entries);
    EntryParts (*At)(void* entries, size_t index);
    void (*Clear)(void* entries);
    void (*Add)(void* entries, const FillEntry& fill);  // nothing when `fill` says false
    void (*KeysChanged)(void* entries);                 // in place; null when that needs nothing
};
// Value only looks, while Emplace makes a new default value even when there is one already, so
// what was there is lost.
struct OptionalAccess {
    const void* (*Value)(const void* optional);  // null when empty
    void* (*Emplace)(void* optional);
    void (*Reset)(void* optional);
};
struct ReferenceAccess {
    Object* (*Get)(const void* reference);
    bool (*Set)(void* reference, Object* target);  // false when the target is of another type; a null reference only asks
};

const FieldType& BoolType();
const FieldType& TextType();
const FieldType& ColorType();
const FieldType& CurveType();
const FieldType& BoolListType();
// These keep what they are given for good; each is called once for each type.
const FieldType& MakeEnumType(std::string_view name, NumberKind kind, std::span<const std::string_view> choices);
const FieldType& MakeListType(const FieldType& element, const ListAccess& access);
const FieldType& MakeDictionaryType(const FieldType& key, const FieldType& value, const DictionaryAccess& access);
const FieldType& MakeOptionalType(const FieldType& value, const OptionalAccess& access);
const FieldType& MakeReferenceType(std::string_view targetName, const ReferenceAccess& access);
// Takes a reference to the pointer, not the TypeInfo itself, because the pointer may be set after
// this call.
const FieldType& MakeRecordType(std::string_view name, const TypeInfo* const& info);

// Reads the enumerator's name out of the function's own signature, which the compiler spells with
// the template argument. From "[Value = Light::Red]" the text after the eight characters of "Value
// = " and before the "]" is "Light::Red", which ShortName then shortens. Some compilers put a ";"
// and more text after the value, hence the two end marks. Renaming the parameter Value would break
// the search.
template <auto Value>
constexpr std::string_view EnumValueName() {
    constexpr std::string_view text = __PRETTY_FUNCTION__;
    constexpr auto start = text.find("Value = ") + 8;
    constexpr auto name = text.substr(start, text.find_first_of(";]", start) - start);
    if (name.front() == '(') return {};  // "(Color)5": no enumerator has this number
    return ShortName(name);
}
// The position in the result is the enumerator's number, so gaps stay in as empty names: with A =
// 0 and C = 2 the list begins "A", "", "C". The array is static because the span only points to
// it.
template <typename T, size_t... Numbers>
std::span<const std::string_view> EnumNames(std::index_sequence<Numbers...>) {
    static constexpr std::string_view names[] = {EnumValueName<static_cast<T>(Numbers)>()...};
    return names;
}

// Names are found for the numbers below 32. An enumeration with higher ones lists its names in a function `ChoicesOf`.
template <typename T>
std::span<const std::string_view> ChoicesOfEnum() {
    // ChoicesOf is looked up through its argument, so it can stand beside the enumeration in that
    // one's namespace.
    if constexpr (requires { ChoicesOf(T()); }) return ChoicesOf(T());
    else return EnumNames<T>(std::make_index_sequence<32>());
}

// Serves each type derived from AbstractSerializableDictionary. The pointer argument of TypeOf is
// never read; it only lets the compiler work out Key and Value from the base class.
struct DictionaryEntries {
    template <typename Key, typename Value>
    static const FieldType& TypeOf(const AbstractSerializableDictionary<Key, Value>*) {
        using Entries = AbstractSerializableDictionary<Key, Value>;
        return MakeDictionaryType(
            FieldTypeOf<Key>(), FieldTypeOf<Value>(),
            {
                [](const void* entries) { return static_cast<const Entries*>(entries)->entries_.size(); },
                [](void* entries, size_t index) { return Split(static_cast<Entries*>(entries)->entries_[index]); },
                [](void* entries) { static_cast<Entries*>(entries)->Clear(); },
                [](void* entries, const FillEntry& fill) {
                    // Key and value begin as defaults and are filled outside the dictionary, so an
                    // entry that `fill` turns down leaves no trace in it. The key has to be
                    // complete before Set, which files the value under it.
                    std::pair<Key, Value> entry;
                    if (fill(Split(entry))) static_cast<Entries*>(entries)->Set(entry.first, std::move(entry.second));
                },
                [](void* entries) { static_cast<Entries*>(entries)->Reindex(); },
            });
    }
};

// The general case, for types without a specialization below. Enumerations, numbers and
// serializable dictionaries are told apart by their traits, and any other class is taken for a
// record. A class derived from std::vector or std::string therefore counts as a record too, since
// specializations match only the exact type.
template <typename T>
struct FieldTypeFor {
    static const FieldType& Get() {
        if constexpr (std::is_enum_v<T>) {
            return MakeEnumType(TypeName<T>, NumberKindOf<std::underlying_type_t<T>>(), ChoicesOfEnum<T>());
        } else if constexpr (std::is_arithmetic_v<T>) {
            return NumbersType(NumberKindOf<T>(), 1);
        } else if constexpr (std::is_base_of_v<BaseSerializableDictionary, T>) {
            // The null pointer carries nothing but its type.
            return DictionaryEntries::TypeOf(static_cast<const T*>(nullptr));
        } else {
            // Raw pointers, for example, stop here with a readable message.
            static_assert(std::is_class_v<T>, "fields cannot have this type");
            // Registration<T> sets this pointer, perhaps in another .cpp file whose statics are
            // constructed later. It may still be null here, so it is passed on by reference and
            // must not be read yet.
            return MakeRecordType(TypeName<T>, DescribedType<T>::Info);
        }
    }
};
// bool is an arithmetic type, so without this it would be taken for a one-byte number.
template <>
struct FieldTypeFor<bool> {
    static const FieldType& Get() { return BoolType(); }
};
template <>
struct FieldTypeFor<std::string> {
    static const FieldType& Get() { return TextType(); }
};
template <>
struct FieldTypeFor<Color> {
    static const FieldType& Get() { return ColorType(); }
};
template <>
struct FieldTypeFor<Curve> {
    static const FieldType& Get() { return CurveType(); }
};
// Packed bits have no addresses, so the data() + index of the general list below cannot work for
// them. This full specialization wins over that one.
template <>
struct FieldTypeFor<std::vector<bool>> {
    static const FieldType& Get() { return BoolListType(); }
};
template <>
struct FieldTypeFor<Quat> {
    static const FieldType& Get() { return NumbersType(NumberKind::Float, 4); }
};
// A vector of three ints, for instance, becomes NumbersType(Int32, 3), its components lying side
// by side.
template <int Count, typename T, glm::qualifier Precision>
struct FieldTypeFor<glm::vec<Count, T, Precision>> {
    static const FieldType& Get() { return NumbersType(NumberKindOf<T>(), Count); }
};

template <typename T>
struct FieldTypeFor<std::vector<T>> {
    using List = std::vector<T>;
    // At does not check the index, so callers must keep it below Count.
    static const FieldType& Get() {
        return MakeListType(FieldTypeOf<T>(),
                            {
                                [](const void* list) { return static_cast<const List*>(list)->size(); },
                                [](void* list, size_t count) { static_cast<List*>(list)->resize(count); },
                                [](void* list, size_t index) -> void* { return static_cast<List*>(list)->data() + index; },
                            });
    }
};

template <typename Key, typename Value>
struct FieldTypeFor<Dictionary<Key, Value>> {
    using Entries = Dictionary<Key, Value>;
    // Works like DictionaryEntries, but through the public members of Dictionary. The nullptr at
    // the end says that keys changed in place need no further step.
    static const FieldType& Get() {
        return MakeDictionaryType(
            FieldTypeOf<Key>(), FieldTypeOf<Value>(),
            {
                [](const void* entries) { return static_cast<const Entries*>(entries)->size(); },
                [](void* entries, size_t index) { return Split(static_cast<Entries*>(entries)->begin()[index]); },
                [](void* entries) { static_cast<Entries*>(entries)->Clear(); },
                [](void* entries, const FillEntry& fill) {
                    std::pair<Key, Value> entry;
                    // The key is copied and the value moved, as the local entry is dropped right
                    // after.
                    if (fill(Split(entry))) (*static_cast<Entries*>(entries))[entry.first] = std::move(entry.second);
                },
                nullptr,
            });
    }
};

template <typename T>
struct FieldTypeFor<std::optional<T>> {
    using Optional = std::optional<T>;
    static const FieldType& Get() {
        return MakeOptionalType(FieldTypeOf<T>(),
                                {
                                    [](const void* optional) -> const void* {
                                        const auto& value = *static_cast<const Optional*>(optional);
                                        // Points into the optional itself, so the address is good
                                        // only until the next Reset or Emplace.
                                        return value ? &*value : nullptr;
                                    },
                                    [](void* optional) -> void* { return &static_cast<Optional*>(optional)->emplace(); },
                                    [](void* optional) { static_cast<Optional*>(optional)->reset(); },
                                });
    }
};

template <typename T>
struct FieldTypeFor<Ref<T>> {
    static const FieldType& Get() {
        // For a type that is only declared, sizeof does not compile, which stops the build here
        // and not at the casts below, which need the full type as well.
        static_assert(sizeof(T) > 0, "include the header of what the field refers to");
        return MakeReferenceType(TypeName<T>, {
                                                  [](const void* reference) {
                                                      // A Ref to const gives a const pointer, but the
                                                      // table has one signature for both kinds, so const
                                                      // is dropped here.
                                                      auto* target = const_cast<std::remove_const_t<T>*>(
                                                          static_cast<const Ref<T>*>(reference)->Get());
                                                      // An interface does not derive from Object, so only
                                                      // a cast at run time can get from it to the Object
                                                      // that implements it. An empty reference gives null
                                                      // on either path.
                                                      if constexpr (std::is_base_of_v<Object, T>)
                                                          return static_cast<Object*>(target);
                                                      else return dynamic_cast<Object*>(target);  // an interface
                                                  },
                                                  [](void* reference, Object* target) {
                                                      // Null passes through the cast as null, so a null
                                                      // target skips the test below, clears the reference
                                                      // and counts as fitting. A target of another type
                                                      // also gives null here, and is told apart by
                                                      // `target` being set; the reference then keeps its
                                                      // value.
                                                      T* fitting = dynamic_cast<T*>(target);
                                                      if (target && !fitting) return false;
                                                      if (reference) *static_cast<Ref<T>*>(reference) = fitting;
                                                      return true;
                                                  },
                                              });
    }
};

// The static makes Get run once for each T, on first use, which is what the Make functions rely
// on. Later calls return the same object, so two fields of one C++ type share their FieldType.
template <typename T>
const FieldType& FieldTypeOf() {
    static const FieldType& type = FieldTypeFor<T>::Get();
    return type;
}

}  // namespace engine::detail
