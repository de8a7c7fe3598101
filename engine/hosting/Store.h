#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

namespace engine {

// The text of a statement. Only a literal makes one, so a value can reach the database only as a parameter.
struct Sql {
    consteval Sql(const char* text) : Text(text) {}
    const char* Text;
};

struct StoreError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// A server's SQLite database. A write is on the disk when its call, or its transaction, returns. Any thread may use it,
// one at a time. What fails, as on a full disk, throws a StoreError, has changed nothing, and may work later.
//
//     store.Run("INSERT INTO scores (name, points) VALUES (?, ?)", {name, 12});
//     if (const auto row = store.Find("SELECT points FROM scores WHERE name = ?", {name})) points = row->Integer(0);
class Store {
public:
    using Value = std::variant<std::monostate, int64_t, double, std::string>;
    using Parameters = std::initializer_list<Value>;
    struct Row {
        std::vector<Value> Columns;

        bool IsNull(size_t column) const { return Columns.at(column).index() == 0; }
        int64_t Integer(size_t column) const { return std::get<int64_t>(Columns.at(column)); }
        double Real(size_t column) const { return std::get<double>(Columns.at(column)); }
        const std::string& Text(size_t column) const { return std::get<std::string>(Columns.at(column)); }
    };

    // What becomes of a file that is damaged or empty. It costs a look at all of it.
    enum class Damaged : bool { Throws, IsSetAside };

    // Makes the file, which only this user can read, and its folder. An empty path keeps all in memory. Writes that
    // would take the file beyond `mostBytes` fail.
    explicit Store(const std::string& path, int64_t mostBytes = int64_t{1} << 30, Damaged damaged = Damaged::Throws);
    ~Store();

    void Define(Sql statements);                   // several, without parameters: CREATE TABLE IF NOT EXISTS ...
    int Run(Sql sql, Parameters parameters = {});  // the number of rows that it changed
    std::vector<Row> Query(Sql sql, Parameters parameters = {});
    std::optional<Row> Find(Sql sql, Parameters parameters = {});  // the first row

    double Fullness();  // the share of `mostBytes` that is in use

    // All that the work writes is kept, or nothing if it throws. Other threads wait meanwhile. One inside another is part of
    // it.
    void Transaction(const std::function<void()>& work);
    // For a server that works in frames. Each call in it, or each transaction, still fails by itself, but all that were well
    // reach the disk together when this returns. Another program's lock holds up the whole frame for 0.1 s at most.
    void Frame(const std::function<void()>& work);

private:
    struct Database;
    std::unique_ptr<Database> database_;
};

}  // namespace engine
