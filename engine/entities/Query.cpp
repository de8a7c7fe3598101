/*
 * Finds the tables, chunks and rows that a query's terms ask for, and loops over them on this
 * thread or on the workers. Update tests each new table once and keeps what fits as a Match, so
 * the terms must be complete before the first ask. ForChunks walks the matches and drops tables
 * and chunks by counts, filters and versions; Slice::Rows then turns the switches of 64 rows into
 * a mask. RunParallel first writes a plan of pieces, which the workers only read. A null scope_
 * marks a query outside systems, which keeps its own last version.
 */
#include "engine/entities/Query.h"

#include "engine/base/Workers.h"
#include "engine/entities/Misuse.h"
#include "engine/entities/QueryScope.h"
#include "engine/entities/Tables.h"

namespace engine {

using namespace detail;

// Initialised at compile time, so a thread can read it without first checking whether it was set
// up.
constinit thread_local Visit detail::visit;

// Bit n stands for row block * 64 + n. With Begin 70 and End 100, block 1 starts as bits 6 to 35.
// `any` starts as these same rows, so that without groups the return takes nothing away. The block
// must not begin beyond End, or the shift would be negative.
uint64_t Slice::Rows(int block) const {
    uint64_t rows = ~uint64_t{0};
    if (block == Begin / 64) rows <<= Begin % 64;
    if (End - block * 64 < 64) rows &= (uint64_t{1} << (End - block * 64)) - 1;
    int group = 0;
    uint64_t any = rows;
    for (const Test& test : std::span(Tests, TestCount)) {
        const uint64_t passes = test.On[block] ^ test.Flip;
        if (test.Group == 0) {
            rows &= passes;
        } else {  // the tests of a group stand together
            // A new group begins, so the one before is complete and a row must have passed one of
            // its tests. At the first group `any` still holds the starting rows, which changes
            // nothing. The last group is joined in at the return.
            if (test.Group != group) rows &= std::exchange(any, 0);
            group = test.Group;
            any |= passes;
        }
    }
    return rows & any;
}

// --- what it asks for ---

QueryBase::QueryBase() : scope_(QueryScope::Current()) {
    if (!scope_) throw Misuse("A query outside of a system needs an EntityManager");
    entities_ = scope_->Entities;
}

QueryBase::QueryBase(EntityManager& entities) : entities_(&entities) {}

// Keeps the address of this query, which stays good because queries cannot be copied. The
// constructor that leads here has already thrown if there is no scope.
void QueryBase::Require() { scope_->Required.push_back(this); }

// Group 0 opens a new group of Any, and -1 joins the last one. Other kinds carry the last number
// on, so that the next Any counts from it: Any<A, B>, C, Any<D> gives 1, 1, 1, 2.
void QueryBase::AddTerm(const ComponentType& type, TermKind kind, int group) {
    if (kind == TermKind::Any && group == 0) group = terms_.empty() ? 1 : terms_.back().Group + 1;
    if (kind == TermKind::Any && group < 0) group = terms_.back().Group;
    if (kind != TermKind::Any) group = terms_.empty() ? 0 : terms_.back().Group;
    const bool asks = kind == TermKind::On || kind == TermKind::Present;
    // A term makes at most one test, so this limit also keeps SetTests inside its callers' arrays.
    if (terms_.size() == MaxTerms) throw Misuse("A query with too many terms");
    templates_ |= asks && &type == &TypeOf<TemplateTag>();
    systems_ |= asks && &type == &TypeOf<SystemTag>();
    terms_.push_back({&type, kind, group});
}

// Arguments are kept in the order of their terms; TryMatch relies on that when it pairs them. The
// limit is the size of Slice::Arguments.
void QueryBase::AddArgument(const ComponentType& type, TermKind kind, bool writes) {
    if (arguments_.size() == MaxArguments) throw Misuse("A query with too many arguments");
    AddTerm(type, kind);
    arguments_.push_back({&type, writes});
}

void QueryBase::Filter(const ComponentType& type, const void* value) {
    // Passes compares this pointer with the one in the table, not the values behind them.
    const void* kept = entities_->impl_->KeepShared(type, value);
    for (auto& filter : filters_)
        if (filter.first == &type) return void(filter.second = kept);
    filters_.emplace_back(&type, kept);
}

std::string_view QueryBase::Owner() const { return scope_ ? scope_->Owner : "outside systems"; }

std::string QueryBase::Name() const {
    std::string name;
    for (const Term& term : terms_) {
        // In the order of TermKind, whose value is the index.
        constexpr std::string_view kinds[] = {"", "Off ", "Present ", "NotOn ", "Absent ", "Any ", "Maybe ", "Changed "};
        name += fmt::format("{}{}{}", name.empty() ? "" : ", ", kinds[static_cast<int>(term.Kind)], term.Type->Name);
    }
    return "Query<" + name + ">";
}

// A Touch does not count here, since it is added as an argument that does not write.
bool QueryBase::Writes(const ComponentType& type) const {
    return std::ranges::any_of(arguments_, [&](const Argument& argument) { return argument.Writes && argument.Type == &type; });
}

// --- which tables ---

void QueryBase::TryMatch(Table& table) const {
    if ((table.IsTemplate && !templates_) || (table.IsSystem && !systems_)) return;
    Match match{&table, {}, {}, {}};
    size_t argument = 0;
    std::vector<int> present, satisfied;  // groups of Any
    for (const Term& term : terms_) {
        const int column = table.Find(*term.Type);
        const bool switches = column >= 0 && term.Type->Switchable;
        switch (term.Kind) {
            case TermKind::On:
                if (column < 0) return;
                // Without a switch, being present is being on, and no row needs a test.
                if (switches) match.Tests.push_back({column, true, 0});
                break;
            case TermKind::Off:
                if (!switches) return;
                match.Tests.push_back({column, false, 0});
                break;
            case TermKind::Present:
                if (column < 0) return;
                break;
            case TermKind::NotOn:
                // Present without a switch means on for the whole table, so nothing in it can
                // match.
                if (column >= 0 && !switches) return;
                if (switches) match.Tests.push_back({column, false, 0});
                break;
            case TermKind::Absent:
                if (column >= 0) return;
                break;
            case TermKind::Any:
                if (column >= 0) present.push_back(term.Group);
                // One such type settles the group for every row. Its tests are dropped below, or
                // Any<A, B> with a plain A and a switchable B would lose the entities whose B is
                // off.
                if (column >= 0 && !switches) satisfied.push_back(term.Group);
                if (switches) match.Tests.push_back({column, true, term.Group});
                break;
            case TermKind::Changed:
                if (column >= 0) match.Changed.push_back(column);
                break;
            case TermKind::Maybe:
                break;
        }
        // An absent Maybe still adds its -1, so that positions here stay those of arguments_.
        if (argument < arguments_.size() && arguments_[argument].Type == term.Type &&
            (term.Kind == TermKind::On || term.Kind == TermKind::Present || term.Kind == TermKind::Maybe)) {
            match.Arguments.push_back(column);
            ++argument;
        }
    }
    for (const Term& term : terms_)
        if (term.Kind == TermKind::Any && std::ranges::find(present, term.Group) == present.end()) return;
    const bool asksChanged = std::ranges::any_of(terms_, [](const Term& term) { return term.Kind == TermKind::Changed; });
    if (asksChanged && match.Changed.empty()) return;
    std::erase_if(match.Tests, [&](const Test& test) {
        return test.Group != 0 && std::ranges::find(satisfied, test.Group) != satisfied.end();
    });
    // Slice::Rows closes a group when the number changes, so the tests of a group must be
    // neighbours.
    std::ranges::stable_sort(match.Tests, {}, &Test::Group);
    matches_.push_back(std::move(match));
}

// Takes up where the last call stopped in the list of tables. It changes matches_ without a lock,
// which is why it must not run inside a parallel loop.
void QueryBase::Update() const {
    if (Checks && visit.Query)
        throw Misuse(fmt::format("{}: {} is asked inside a parallel loop; ask before it", visit.Query->Owner(), Name()));
    const auto& tables = entities_->impl_->Tables;
    while (seenTables_ < tables.size()) TryMatch(*tables[seenTables_++]);
}

bool QueryBase::Passes(const Match& match) const {
    return std::ranges::all_of(filters_, [&](const auto& filter) {
        const int column = match.In->Find(*filter.first);
        return column >= 0 && match.In->Columns[column].SharedValue == filter.second;
    });
}

uint64_t QueryBase::LastRun() const { return scope_ ? scope_->LastRun : lastLoop_; }

// Ends the current version after a loop with Changed. If that was 7, a stamp of 7 no longer counts
// as changed, because IsChanged asks for more than lastLoop_; later writes need the next version
// to be seen.
void QueryBase::EndLoop() {
    if (scope_ || std::ranges::none_of(terms_, [](const Term& term) { return term.Kind == TermKind::Changed; })) return;
    lastLoop_ = entities_->Version();
    entities_->NextVersion();
}

bool QueryBase::IsChanged(const Match& match, Chunk& chunk) const {
    return match.Changed.empty() ||
           std::ranges::any_of(match.Changed, [&](int column) { return *chunk.Columns()[column].Changed > LastRun(); });
}

// --- which rows ---

// Whether all entities of the table pass, by the table's counts.
bool QueryBase::AllPass(const Match& match) {
    // A group of Any gives false even if every row would pass, as counts for single columns cannot
    // tell. Callers then read the switches.
    return std::ranges::all_of(match.Tests, [&](const Test& test) {
        return test.Group == 0 && match.In->CountOn(test.Column) == (test.On ? match.In->Count : 0);
    });
}

// Flip inverts the word for a test that wants off, so that a set bit means a pass in both cases.
int QueryBase::SetTests(const Match& match, Chunk& chunk, Slice::Test* tests) {
    int count = 0;
    for (const Test& test : match.Tests)
        tests[count++] = {chunk.Columns()[test.Column].On, test.On ? 0 : ~uint64_t{0}, test.Group};
    return count;
}

int QueryBase::CountRows(const Match& match, Chunk& chunk, int begin, int end) {
    if (AllPass(match)) return end - begin;
    Slice::Test tests[MaxTerms];
    Slice slice;
    slice.Begin = begin;
    slice.End = end;
    slice.Tests = tests;
    slice.TestCount = SetTests(match, chunk, tests);
    int count = 0;
    for (int block = begin / 64; block * 64 < end; ++block) count += std::popcount(slice.Rows(block));
    return count;
}

// Calls visit(match, chunk) for chunks that may hold a match, until it returns true.
template <typename F>
void QueryBase::ForChunks(bool filtered, F&& visit) const {
    Update();
    for (const Match& match : matches_) {
        Table& table = *match.In;
        if (table.Count == 0) continue;
        // Holds when the counts alone rule the table out: 50 entities with none on for On, or with
        // all 50 on for Off.
        const auto cannotPass = [&](const Test& test) {
            return test.Group == 0 && table.CountOn(test.Column) == (test.On ? 0 : table.Count);
        };
        if (std::ranges::any_of(match.Tests, cannotPass) || (filtered && !Passes(match))) continue;
        for (Chunk* chunk : table.Chunks)
            if ((!filtered || IsChanged(match, *chunk)) && visit(match, *chunk)) return;
    }
}

bool QueryBase::Finds(bool filtered) const {
    bool found = false;
    ForChunks(filtered, [&](const Match& match, Chunk& chunk) {
        // A single switch was answered by the table's count.
        const bool isCounted = match.Tests.size() == 1 && match.Tests[0].Group == 0 && (!filtered || match.Changed.empty());
        // Two tests need the rows: of 10 entities, 5 may have A on and the other 5 B, and none has
        // both. With Changed, the one that passes may sit in an unchanged chunk.
        return found = isCounted || CountRows(match, chunk, 0, chunk.Count) > 0;
    });
    return found;
}

int QueryBase::Count() const {
    int count = 0;
    ForChunks(true, [&](const Match& match, Chunk& chunk) {
        count += CountRows(match, chunk, 0, chunk.Count);
        return false;
    });
    return count;
}

// Calls visit(entity) for each match until it returns true.
template <typename F>
void QueryBase::ForEntities(F&& visit) const {
    ForChunks(true, [&](const Match& match, Chunk& chunk) {
        Slice slice;
        Slice::Test tests[MaxTerms];
        slice.Begin = 0;
        slice.End = chunk.Count;
        slice.Tests = tests;
        slice.TestCount = SetTests(match, chunk, tests);
        for (int block = 0; block * 64 < chunk.Count; ++block) {
            for (uint64_t rows = slice.Rows(block); rows; rows &= rows - 1)
                if (visit(chunk.Entities[block * 64 + std::countr_zero(rows)])) return true;
        }
        return false;
    });
}

std::vector<Entity> QueryBase::Snapshot() const {
    std::vector<Entity> entities;
    ForEntities([&](Entity entity) {
        entities.push_back(entity);
        return false;
    });
    return entities;
}

Entity QueryBase::TrySingle() const {
    Entity found;
    bool isAlone = true;
    ForEntities([&](Entity entity) {
        // True for the first entity and false for the second, which ends the walk. Count then goes
        // through everything again, but just for the message.
        isAlone = !found;
        found = entity;
        return !isAlone;
    });
    if (!isAlone) throw Misuse(fmt::format("{}: {} finds {} entities, not one", Owner(), Name(), Count()));
    return found;
}

Entity QueryBase::Single() const {
    const Entity found = TrySingle();
    if (!found) throw Misuse(fmt::format("{}: {} finds no entity", Owner(), Name()));
    return found;
}

// --- loops ---

// Tells the manager what runs, while it does.
class QueryBase::Loop {
public:
    // Puts itself on top of the manager's list of loops. A serial loop also lends the manager its
    // ahead_; a parallel one sets null, since each piece has its own.
    Loop(QueryBase& query, bool isSerial)
        : query_(query),
          entry_{&query, query.entities_->impl_->Loops},
          outerAhead_(std::exchange(query.entities_->ahead_, isSerial ? &ahead_ : nullptr)) {
        query_.entities_->impl_->Loops = &entry_;
    }
    ~Loop() {
        query_.entities_->impl_->Loops = entry_.Outer;
        query_.entities_->ahead_ = outerAhead_;
        // This loop may have switched entities that the outer loop has yet to visit. Clearing what
        // that one read ahead makes it read the switches again from its next row.
        if (outerAhead_) *outerAhead_ = {};
        query_.EndLoop();
    }

private:
    QueryBase& query_;
    EntityManager::Impl::Loop entry_;
    Ahead ahead_;
    Ahead* outerAhead_;
};

void QueryBase::Fill(Slice& slice, const Match& match, Chunk& chunk) const {
    slice.Manager = entities_;
    slice.Entities = chunk.Entities;
    for (size_t i = 0; i < arguments_.size(); ++i) {
        const int at = match.Arguments[i];
        Column* column = at < 0 ? nullptr : &chunk.Columns()[at];
        slice.Arguments[i] = {column ? column->Data : nullptr, column};
    }
}

void QueryBase::MarkWritten(const Match& match, Chunk& chunk) const {
    // Marks the column for the whole chunk before the body runs, whether or not the body writes.
    for (size_t i = 0; i < arguments_.size(); ++i)
        if (arguments_[i].Writes && match.Arguments[i] >= 0) entities_->MarkChanged(chunk.Columns()[match.Arguments[i]]);
}

namespace {

// Moves the beginning to the first block where something is visited. False when there is none.
bool SkipToFirst(Slice& slice) {
    while (slice.TestCount > 0 && slice.Begin < slice.End && slice.Rows(slice.Begin / 64) == 0) slice.Begin += 64;
    // Begin starts at a multiple of 64 and keeps to whole blocks. With 100 rows and none that pass
    // it goes 0, 64, 128, and the answer is false.
    return slice.Begin < slice.End;
}

// Memory answers late where a loop jumps to; so the next chunk is asked for while this one is visited.
void AskForNext(const Chunk& chunk, std::span<const int> columns) {
    const auto& chunks = chunk.Owner->Chunks;
    if (chunk.Index + 1 == static_cast<int>(chunks.size())) return;
    for (const int column : columns) {
        const std::byte* data = column < 0 ? nullptr : chunks[chunk.Index + 1]->Columns()[column].Data;
        // Asks for the first 512 bytes of each column.
        for (int line = 0; data && line < 8; ++line) __builtin_prefetch(data + 64 * line);
    }
}

// While it lives, the thread is in a parallel loop.
struct Visiting {
    Visiting(const EntityManager* entities, const QueryBase* query) {
        if constexpr (Checks) visit = {entities, query};
    }
    ~Visiting() {
        if constexpr (Checks) visit = {};
    }
};

// All threads read the plan of a parallel loop. It is mostly that of the frame before, and then they find it in their
// caches, as long as nobody writes it again.
template <typename T>
void Plan(std::vector<T>& plan, size_t at, const T& value) {
    // Calls must count `at` up from 0. Entries left from a longer plan stay behind the end, and
    // RunParallel goes by its own counts.
    if (at == plan.size()) plan.push_back(value);
    else if (plan[at] != value) plan[at] = value;
}

}  // namespace

void QueryBase::Run(Body body, void* context) {
    Loop loop(*this, true);
    Slice slice;
    Slice::Test tests[MaxTerms];
    slice.Index = 0;
    slice.Tests = tests;
    // Must follow the construction of `loop`, which puts its own ahead_ there.
    slice.Next = entities_->ahead_;
    ForChunks(true, [&](const Match& match, Chunk& chunk) {
        slice.TestCount = SetTests(match, chunk, tests);
        slice.Begin = 0;
        slice.End = chunk.Count;
        // Asked anew for each chunk, as the body may have switched entities in a later one. The
        // tests are set even when all pass, so that VisitSlice can fall back on them after a
        // switch.
        slice.AllPass = AllPass(match);
        // Comes before MarkWritten, so a chunk where nothing is visited does not count as changed.
        if (!SkipToFirst(slice)) return false;
        AskForNext(chunk, match.Arguments);
        Fill(slice, match, chunk);
        MarkWritten(match, chunk);
        body(slice, context);
        return false;
    });
}

void QueryBase::RunParallel(Body body, void* context, bool wantsIndex) {
    Loop loop(*this, false);
    Update();
    int rows = 0;
    for (const Match& match : matches_) rows += match.In->Count;
    // Pieces begin at multiples of 64 rows, so no two threads share a word of switches. They are short, since all threads wait
    // for whoever does the last one.
    Workers& workers = Workers::Shared();
    // With 10000 rows and 8 workers, 10000 / 64 is 156, which rounds up to 192.
    const int grain = std::clamp((rows / (workers.Count() * 8) + 63) / 64 * 64, 64, 512);
    int pieces = 0, parts = 0, index = 0, inPart = grain;
    // All other threads wait for this plan, so it reads little of each chunk, and what holds for a table only once.
    const Match* planned = nullptr;
    bool hasTests = false;
    int64_t rowBytes = 0;
    ForChunks(true, [&](const Match& match, Chunk& chunk) {
        if (std::exchange(planned, &match) != &match) {
            hasTests = !AllPass(match);
            rowBytes = 0;
            for (const int column : match.Arguments) rowBytes += column < 0 ? 0 : match.In->Columns[column].Stride;
        }
        if (scope_) scope_->Bytes += chunk.Count * rowBytes;
        for (int begin = 0; begin < chunk.Count; begin += grain) {
            const int end = std::min(begin + grain, chunk.Count);
            // Small chunks share a part until it has `grain` rows. With a grain of 192 and chunks
            // of 100 rows, two chunks make a part.
            if (inPart >= grain) {
                Plan(parts_, parts++, pieces);
                inPart = 0;
            }
            inPart += end - begin;
            Plan(pieces_, pieces++, {&match, &chunk, begin, end, index, hasTests});
            // A piece must know how many matches lie before it: if the first has 40, the second
            // starts at 40. This reads switches on the planning thread, so it is done only for
            // loops that take a Step.
            if (wantsIndex) index += CountRows(match, chunk, begin, end);
        }
        return false;
    });
    if (parts == 0) return;
    // Closes the last part, whose end is read from parts_[part + 1].
    Plan(parts_, parts, pieces);

    ++entities_->parallelLoops_;
    workers.Run(parts, [this, body, context](int part) {
        const Visiting checked(entities_, this);
        for (int i = parts_[part]; i < parts_[part + 1]; ++i) VisitPiece(pieces_[i], body, context);
    });
}

void QueryBase::VisitPiece(const Piece& piece, Body body, void* context) const {
    Ahead ahead;  // nobody clears it: each entity switches only itself
    Slice slice;
    Slice::Test tests[MaxTerms];
    slice.Tests = tests;
    // Goes by the plan instead of asking the table's counts again, since other threads may be
    // switching its entities by now.
    slice.TestCount = piece.HasTests ? SetTests(*piece.In, *piece.At, tests) : 0;
    slice.AllPass = !piece.HasTests;
    slice.Next = &ahead;
    slice.Begin = piece.Begin;
    slice.End = piece.End;
    // Stays right when SkipToFirst moves Begin, because the rows it skips match nothing.
    slice.Index = piece.Index;
    if (!SkipToFirst(slice)) return;
    Fill(slice, *piece.In, *piece.At);
    MarkWritten(*piece.In, *piece.At);
    body(slice, context);
}

// --- the scope of a system ---

bool QueryScope::Matches() const {
    // True when nothing is required. Filter and Changed are left out of the question.
    return std::ranges::all_of(Required, [](const QueryBase* query) { return query->Matches(); });
}

void QueryScope::EndRun() {
    // Writes stamped up to this version, the system's own among them, are not news to its next
    // run.
    LastRun = Entities->Version();
    Entities->NextVersion();
}

}  // namespace engine
