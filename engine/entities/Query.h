#pragma once

#include "engine/entities/EntityManager.h"

namespace engine {

struct QueryScope;

// --- terms; a plain T or const T asks for a T that is on, and gives it to the loop ---

// Has T, on or off. The loop gets this handle; only what it really writes counts as changed.
template <typename T>
class Touch;
// The loop gets a pointer, null when T is absent or off. A buffer: its elements (const), or an optional.
template <typename T>
struct Maybe {};

template <typename... T>
struct On {};
template <typename T>
struct Off {};  // present, switched off
template <typename T>
struct Present {};  // on or off
template <typename T>
struct NotOn {};  // absent or off
template <typename T>
struct Absent {};  // whatever its switch
template <typename... T>
struct Any {};  // at least one is on
// Chunks where one of T was written, or that an entity entered, since the system last ran; outside systems, since this
// query last looped.
template <typename... T>
struct Changed {};
struct IncludeTemplates {};
struct IncludeSystems {};

// The position of a loop. A loop may take it, or just the Entity, as its first argument.
struct Step {
    Entity Self;
    int Index;    // counts what the query matches, in order
    int SortKey;  // for ParallelCommands
};

inline constexpr struct RequiredTag {
} Required;

enum class TermKind : uint8_t { On, Off, Present, NotOn, Absent, Any, Maybe, Changed };

namespace detail {

constexpr int MaxArguments = 16;
constexpr int MaxTerms = 64;

// A piece of a chunk that a loop is to visit.
struct Slice {
    struct Argument {
        std::byte* Data;
        Column* In;  // null when absent
    };
    struct Test {
        const uint64_t* On;
        uint64_t Flip;  // all bits when it must be off
        int Group;      // 0: must hold; of the others one in each group must
    };

    EntityManager* Manager;
    const Entity* Entities;
    int Begin, End;
    int Index;  // of the first entity that is visited
    const Test* Tests;
    int TestCount;
    bool AllPass;  // as far as is known
    Ahead* Next;
    Argument Arguments[MaxArguments];

    // The rows of a block of 64 that are to be visited.
    uint64_t Rows(int block) const;
};

// The entity that the thread's parallel loop is visiting. Only builds with checks keep it.
struct Visit {
    const EntityManager* Manager = nullptr;
    const QueryBase* Query = nullptr;
    Entity Self{0, 0};
};
extern constinit thread_local Visit visit;

}  // namespace detail

// A query without its loops. Bound to the system that is being constructed, or to a manager.
class QueryBase {
public:
    QueryBase();
    explicit QueryBase(EntityManager& entities);
    QueryBase(const QueryBase&) = delete;
    QueryBase& operator=(const QueryBase&) = delete;

    bool IsEmpty() const { return !Finds(true); }
    // Whether it would find something without Filter and Changed: what `Required` asks.
    bool Matches() const { return Finds(false); }
    int Count() const;
    // The one entity that matches; none or several: Misuse.
    Entity Single() const;
    // Null when there is none.
    Entity TrySingle() const;
    // What matches now. While walking it, everything is allowed.
    std::vector<Entity> Snapshot() const;

    // Only entities with this shared value, from now on. One value for each type.
    template <typename T>
    void Filter(const T& value) {
        static_assert(KindOf<T> == ComponentKind::Shared);
        Filter(TypeOf<T>(), &value);
    }
    void Filter(const ComponentType& type, const void* value);

    void AddTerm(const ComponentType& type, TermKind kind, int group = 0);
    void AddArgument(const ComponentType& type, TermKind kind, bool writes);
    void IncludeTemplates() { templates_ = true; }
    void IncludeSystems() { systems_ = true; }

    std::string_view Owner() const;  // the system's name
    std::string Name() const;        // its terms, for messages
    bool Writes(const ComponentType& type) const;

protected:
    using Body = void (*)(detail::Slice& slice, void* context);
    void Run(Body body, void* context);
    void RunParallel(Body body, void* context, bool wantsIndex);
    void Require();

private:
    struct Term {
        const ComponentType* Type;
        TermKind Kind;
        int Group;  // of Any
    };
    struct Argument {
        const ComponentType* Type;
        bool Writes;
    };
    struct Test {
        int Column;
        bool On;
        int Group;
    };
    struct Match {
        detail::Table* In;
        std::vector<int> Arguments;  // columns; -1 for absent
        std::vector<int> Changed;
        std::vector<Test> Tests;
    };
    struct Piece {  // of a parallel loop
        const Match* In;
        detail::Chunk* At;
        int Begin, End, Index;
        bool HasTests;
        friend bool operator==(const Piece&, const Piece&) = default;
    };
    class Loop;

    void Update() const;
    void TryMatch(detail::Table& table) const;
    bool Passes(const Match& match) const;  // the filters
    bool IsChanged(const Match& match, detail::Chunk& chunk) const;
    bool Finds(bool filtered) const;
    uint64_t LastRun() const;
    void EndLoop();
    static bool AllPass(const Match& match);
    static int SetTests(const Match& match, detail::Chunk& chunk, detail::Slice::Test* tests);
    static int CountRows(const Match& match, detail::Chunk& chunk, int begin, int end);
    void Fill(detail::Slice& slice, const Match& match, detail::Chunk& chunk) const;
    void MarkWritten(const Match& match, detail::Chunk& chunk) const;
    void VisitPiece(const Piece& piece, Body body, void* context) const;
    template <typename F>
    void ForChunks(bool filtered, F&& visit) const;
    template <typename F>
    void ForEntities(F&& visit) const;

    EntityManager* entities_;
    QueryScope* scope_ = nullptr;
    uint64_t lastLoop_ = 0;  // outside systems
    std::vector<Term> terms_;
    std::vector<Argument> arguments_;
    std::vector<std::pair<const ComponentType*, const void*>> filters_;
    bool templates_ = false, systems_ = false;
    mutable std::vector<Match> matches_;
    mutable size_t seenTables_ = 0;
    std::vector<Piece> pieces_;  // of the last parallel loop
    std::vector<int> parts_;     // where each begins among the pieces
};

template <typename T>
class Touch {
    static_assert(KindOf<T> == ComponentKind::Record || KindOf<T> == ComponentKind::Tag);

public:
    Touch(EntityManager* manager, detail::Column* column, int row) : manager_(manager), column_(column), row_(row) {}
    const T& operator*() const { return Value(); }
    const T* operator->() const { return &Value(); }
    T& Edit() const {
        manager_->MarkChanged(*column_);
        return Value();
    }
    void Set(const T& value) const { Edit() = value; }
    bool IsOn() const { return detail::IsRowOn(*column_, row_); }
    void Switch(bool on) const {
        static_assert(std::is_base_of_v<Switchable, T>);
        manager_->SwitchRow(*column_, row_, on);
    }

private:
    T& Value() const {
        if constexpr (KindOf<T> == ComponentKind::Tag) return detail::tagValue<T>;
        else return reinterpret_cast<T*>(column_->Data)[row_];
    }
    EntityManager* manager_;
    detail::Column* column_;
    int row_;
};

namespace detail {

template <typename... Ts>
struct Types {};

// Tells the query about a term, and gives the loop its argument, if the term has one.
template <typename T>
struct TermOf {
    using Bare = std::remove_const_t<T>;
    static constexpr bool IsArgument = true;
    static constexpr bool IsBuffer = KindOf<Bare> == ComponentKind::Buffer;
    static_assert(KindOf<Bare> != ComponentKind::Shared || std::is_const_v<T>, "loops only read shared values: const T");

    static void Add(QueryBase& query) { query.AddArgument(TypeOf<Bare>(), TermKind::On, !std::is_const_v<T>); }

    std::byte* Data;
    TermOf(const Slice& slice, int argument) : Data(slice.Arguments[argument].Data) {}
    decltype(auto) At(int64_t row) const {
        if constexpr (KindOf<Bare> == ComponentKind::Record) {
            return reinterpret_cast<T*>(Data)[row];
        } else if constexpr (IsBuffer && std::is_const_v<T>) {
            const auto& head = reinterpret_cast<const BufferHead*>(Data)[row];
            return std::span<T>(static_cast<T*>(head.Data), static_cast<size_t>(head.Count));
        } else if constexpr (IsBuffer) {
            return Elements<T>(reinterpret_cast<BufferHead*>(Data) + row);
        } else if constexpr (KindOf<Bare> == ComponentKind::Shared) {
            return *reinterpret_cast<T*>(Data);
        } else {
            return static_cast<T&>(tagValue<Bare>);
        }
    }
};

template <typename T>
struct TermOf<Maybe<T>> {
    using Bare = std::remove_const_t<T>;
    static constexpr bool IsArgument = true;
    static void Add(QueryBase& query) { query.AddArgument(TypeOf<Bare>(), TermKind::Maybe, !std::is_const_v<T>); }

    TermOf<T> Value;
    const Column* In;
    TermOf(const Slice& slice, int argument) : Value(slice, argument), In(slice.Arguments[argument].In) {}
    auto At(int64_t row) const {
        const bool there = In && IsRowOn(*In, static_cast<int>(row));
        if constexpr (!TermOf<T>::IsBuffer) return there ? &Value.At(row) : nullptr;
        else if constexpr (std::is_const_v<T>) return there ? Value.At(row) : std::span<T>();
        else return there ? std::optional(Value.At(row)) : std::nullopt;
    }
};

template <typename T>
struct TermOf<Touch<T>> {
    static constexpr bool IsArgument = true;
    static void Add(QueryBase& query) { query.AddArgument(TypeOf<T>(), TermKind::Present, false); }

    EntityManager* Manager;
    Column* In;
    TermOf(const Slice& slice, int argument) : Manager(slice.Manager), In(slice.Arguments[argument].In) {}
    Touch<T> At(int64_t row) const { return {Manager, In, static_cast<int>(row)}; }
};

template <TermKind Kind, typename... Ts>
struct Choice {
    static constexpr bool IsArgument = false;
    static void Add(QueryBase& query) { (query.AddTerm(TypeOf<Ts>(), Kind), ...); }
};
template <typename... Ts>
struct TermOf<On<Ts...>> : Choice<TermKind::On, Ts...> {};
template <typename T>
struct TermOf<Off<T>> : Choice<TermKind::Off, T> {
    static_assert(std::is_base_of_v<Switchable, T>);
};
template <typename T>
struct TermOf<Present<T>> : Choice<TermKind::Present, T> {};
template <typename T>
struct TermOf<NotOn<T>> : Choice<TermKind::NotOn, T> {};
template <typename T>
struct TermOf<Absent<T>> : Choice<TermKind::Absent, T> {};
template <typename... Ts>
struct TermOf<Changed<Ts...>> : Choice<TermKind::Changed, Ts...> {};
template <typename... Ts>
struct TermOf<Any<Ts...>> {
    static constexpr bool IsArgument = false;
    static void Add(QueryBase& query) {
        int group = 0;  // a new one
        ((query.AddTerm(TypeOf<Ts>(), TermKind::Any, group), group = -1), ...);
    }
};
template <>
struct TermOf<IncludeTemplates> {
    static constexpr bool IsArgument = false;
    static void Add(QueryBase& query) { query.IncludeTemplates(); }
};
template <>
struct TermOf<IncludeSystems> {
    static constexpr bool IsArgument = false;
    static void Add(QueryBase& query) { query.IncludeSystems(); }
};

// Picks the terms that are arguments.
template <typename Picked, typename... Terms>
struct Pick {
    using Result = Picked;
};
template <typename... Picked, typename First, typename... Rest>
struct Pick<Types<Picked...>, First, Rest...>
    : Pick<std::conditional_t<TermOf<First>::IsArgument, Types<Picked..., TermOf<First>>, Types<Picked...>>, Rest...> {};

template <typename F, typename... Terms>
inline constexpr bool TakesTerms = std::is_invocable_v<F&, decltype(std::declval<const Terms&>().At(0))...>;
template <typename F, typename... Terms>
inline constexpr bool TakesEntity = std::is_invocable_v<F&, Entity, decltype(std::declval<const Terms&>().At(0))...>;
template <typename F, typename... Terms>
inline constexpr bool TakesStep = std::is_invocable_v<F&, Step, decltype(std::declval<const Terms&>().At(0))...>;

template <typename F, typename... Terms>
void VisitSlice(Slice& slice, F& f, Terms... terms) {
    static_assert(TakesTerms<F, Terms...> || TakesEntity<F, Terms...> || TakesStep<F, Terms...>,
                  "the loop's arguments do not fit the query's terms");
    const Entity* entities = slice.Entities;
    int index = slice.Index;
    const auto call = [&](int64_t row) {
        if constexpr (Checks) visit.Self = entities[row];
        if constexpr (TakesTerms<F, Terms...>) f(terms.At(row)...);
        else if constexpr (TakesEntity<F, Terms...>) f(entities[row], terms.At(row)...);
        else f(Step{entities[row], index, index}, terms.At(row)...), ++index;
    };
    int64_t row = slice.Begin;
    const int64_t end = slice.End;
    Ahead& ahead = *slice.Next;
    if (slice.AllPass) {
        do {
            for (ahead.End = end; row < ahead.End; ++row) call(row);
        } while (row < end && slice.TestCount == 0);
    }
    while (row < end) {
        const int64_t first = row / 64 * 64;
        const uint64_t rows = slice.Rows(static_cast<int>(row / 64)) & ~uint64_t{0} << (row - first);
        if (std::popcount(rows) >= 60) {  // asking for each is faster than looking for the next
            for (ahead.End = first + 64; row < ahead.End; ++row)
                if (rows >> (row - first) & 1) call(row);
        } else {
            for (ahead = {first + 64, rows}; ahead.Rows; ahead.Rows &= ahead.Rows - 1) {
                row = first + std::countr_zero(ahead.Rows);
                call(row);
            }
            row = ahead.End ? first + 64 : row + 1;
        }
    }
    slice.Index = index;
}

}  // namespace detail

// Finds entities by their components, and loops over them in a stable order: chunk, then slot.
//
//     Query<SpeedComponent, const Path, Off<PooledEventTag>> cars_{Required};   // in a system
//     Query<SpeedComponent> cars{entities};                                      // elsewhere
template <typename... Terms>
class Query : public QueryBase {
    using Arguments = typename detail::Pick<detail::Types<>, Terms...>::Result;

public:
    Query() { (detail::TermOf<Terms>::Add(*this), ...); }
    explicit Query(RequiredTag) : Query() { Require(); }
    explicit Query(EntityManager& entities) : QueryBase(entities) { (detail::TermOf<Terms>::Add(*this), ...); }

    // On this thread. What the loop writes, also to others, is seen by the entities after.
    template <typename F>
    void Each(F&& f) {
        Run(&VisitAll<std::remove_reference_t<F>>, Address(f));
    }
    // On all cores; finished when it returns. Writes only the entity it visits.
    template <typename F>
    void Parallel(F&& f) {
        RunParallel(&VisitAll<std::remove_reference_t<F>>, Address(f), WantsIndex<std::remove_reference_t<F>>(Arguments()));
    }
    // The same, for loops that prepare something for each run of neighbours in a chunk: `begin` gets the entity in the
    // run's first row, which need not be switched on, and returns the loop's body.
    template <typename F>
    void ParallelInRuns(F&& begin) {
        const Body visit = [](detail::Slice& slice, void* context) {
            auto body = (*static_cast<std::remove_reference_t<F>*>(context))(slice.Entities[slice.Begin]);
            VisitAll<decltype(body)>(slice, &body);
        };
        RunParallel(visit, Address(begin), WantsIndex<std::invoke_result_t<F&, Entity>>(Arguments()));
    }

private:
    template <typename F>
    static void* Address(F& f) {
        return const_cast<void*>(static_cast<const void*>(&f));
    }
    template <typename F, typename... As>
    static constexpr bool WantsIndex(detail::Types<As...>) {
        return !detail::TakesTerms<F, As...> && !detail::TakesEntity<F, As...>;
    }
    template <typename F>
    static void VisitAll(detail::Slice& slice, void* f) {
        [&]<typename... As, size_t... I>(detail::Types<As...>, std::index_sequence<I...>) {
            detail::VisitSlice(slice, *static_cast<F*>(f), As(slice, I)...);
        }(Arguments(), std::make_index_sequence<CountOf(Arguments())>());
    }
    template <typename... As>
    static constexpr size_t CountOf(detail::Types<As...>) {
        return sizeof...(As);
    }
};

}  // namespace engine
