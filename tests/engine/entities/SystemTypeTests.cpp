/*
 * Checks the order OrderOfUpdate gives the members of a group, and what it logs on the way. Empty
 * tag types stand in for systems; Member gives each an id, and OrderOf joins the names in running
 * order, so an expected order reads as one word.
 */
#include "engine/entities/SystemType.h"

#include "engine/base/Log.h"

#include <gtest/gtest.h>

namespace engine {
namespace {

struct A;
struct B;
struct C;
struct D;

template <typename T>
SystemType Member() {
    SystemType type;
    type.Id = IdOf<T>();
    return type;
}

// Members in order of creation, and the order they run in.
std::string OrderOf(const std::vector<SystemType>& members) {
    std::vector<const SystemType*> types;
    for (const SystemType& member : members) types.push_back(&member);
    std::string order;
    for (int index : OrderOfUpdate("Group", types)) order += members[index].Name();
    return order;
}

// Of the members free to run, the one created first goes next. In the third case C waits for A and
// D, and A for B, so B starts; A then precedes D as the older one, and C closes.
TEST(SystemOrder, MarksThenNeighboursThenCreation) {
    const std::tuple<const char*, std::vector<SystemType>> cases[] = {
        {"DBCA", {Member<D>(), Member<B>(), Member<C>(), Member<A>()}},
        {"BCDA", {Member<A>().Last(), Member<C>(), Member<D>(), Member<B>().First()}},
        {"BADC", {Member<C>().After<A, D>(), Member<A>().After<B>(), Member<B>(), Member<D>()}},
        {"BCAD", {Member<A>(), Member<B>(), Member<C>().Before<A>(), Member<D>()}},
        // Constraints across the runs repeat what the marks say; those on strangers wait for them to come.
        {"ABC", {Member<C>().Last().After<A>(), Member<B>().Before<C, D>(), Member<A>().First().Before<B>()}},
        {"BA", {Member<A>().Last().After<C>(), Member<B>().Last().Before<A>()}},
    };
    for (const auto& [expected, members] : cases) {
        LogCapture log;
        EXPECT_EQ(OrderOf(members), expected);
        EXPECT_TRUE(log.Lines().empty()) << log.Lines()[0].Text;
    }
}

TEST(SystemOrder, CirclesAndContradictionsAreReportedAndEveryoneStillRuns) {
    LogCapture log;
    // C breaks the circle by running first. That frees D and A, D being older, and B follows A.
    EXPECT_EQ(OrderOf({Member<D>().After<C>(), Member<A>().After<C>(), Member<B>().After<A>(), Member<C>().After<B>()}),
              "CDAB");
    EXPECT_TRUE(log.Contains("C after B after A after C")) << log.Lines()[0].Text;
    log.Clear();
    // The mark outweighs the constraint.
    EXPECT_EQ(OrderOf({Member<A>().Last().Before<B>(), Member<B>()}), "BA");
    EXPECT_TRUE(log.Contains("A cannot run before B"));
}

}  // namespace
}  // namespace engine
