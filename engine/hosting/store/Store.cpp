#include "engine/hosting/Store.h"

#include <fcntl.h>
#include <fmt/core.h>
#include <sqlite3.h>
#include <unistd.h>

#include <filesystem>
#include <map>
#include <mutex>
#include <stdexcept>

namespace engine {

namespace {

using Statement = std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)>;

// SQLite gives its journals the rights of the database file.
void MakePrivateFile(const std::filesystem::path& path) {
    if (path.has_parent_path()) std::filesystem::create_directories(path.parent_path());
    const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file >= 0) ::close(file);
}

int Bind(sqlite3_stmt* statement, int index, const Store::Value& value) {
    if (const auto* integer = std::get_if<int64_t>(&value)) return sqlite3_bind_int64(statement, index, *integer);
    if (const auto* real = std::get_if<double>(&value)) return sqlite3_bind_double(statement, index, *real);
    if (const auto* text = std::get_if<std::string>(&value))
        return sqlite3_bind_text64(statement, index, text->data(), text->size(), SQLITE_STATIC, SQLITE_UTF8);
    return sqlite3_bind_null(statement, index);
}

Store::Value ColumnOf(sqlite3_stmt* statement, int column) {
    const int type = sqlite3_column_type(statement, column);
    if (type == SQLITE_NULL) return {};
    if (type == SQLITE_INTEGER) return int64_t{sqlite3_column_int64(statement, column)};
    if (type == SQLITE_FLOAT) return sqlite3_column_double(statement, column);
    const auto* bytes = static_cast<const char*>(sqlite3_column_blob(statement, column));
    return std::string(bytes, bytes + sqlite3_column_bytes(statement, column));
}

Store::Row RowOf(sqlite3_stmt* statement) {
    Store::Row row;
    for (int column = 0; column < sqlite3_column_count(statement); ++column) row.Columns.push_back(ColumnOf(statement, column));
    return row;
}

}  // namespace

struct Store::Database {
    std::string Path;
    std::recursive_mutex Mutex;
    std::unique_ptr<sqlite3, int (*)(sqlite3*)> Handle{nullptr, sqlite3_close};
    std::map<const char*, Statement> Prepared;  // by the address of the literal

    void Check(int result, int expected = SQLITE_OK) const {
        if (result != expected)
            throw std::runtime_error(fmt::format("The database {}: {}", Path, sqlite3_errmsg(Handle.get())));
    }
    void Execute(const char* text) const { Check(sqlite3_exec(Handle.get(), text, nullptr, nullptr, nullptr)); }
    bool IsInTransaction() const { return !sqlite3_get_autocommit(Handle.get()); }

    // The switch does not wait for another process that opens the new file at the same time.
    void UseWriteAheadLog() const {
        const auto ask = [&] { return sqlite3_exec(Handle.get(), "PRAGMA journal_mode = WAL", nullptr, nullptr, nullptr); };
        int result = ask();
        for (int tries = 0; result == SQLITE_BUSY && tries < 3; ++tries) {
            sqlite3_sleep(100);
            result = ask();
        }
        Check(result);
    }

    // The statement is reset when the result goes, and stays prepared.
    Statement Use(Sql sql) {
        if (!Prepared.contains(sql.Text)) {
            sqlite3_stmt* made = nullptr;
            Check(sqlite3_prepare_v2(Handle.get(), sql.Text, -1, &made, nullptr));
            Prepared.emplace(sql.Text, Statement(made, sqlite3_finalize));
        }
        return {Prepared.at(sql.Text).get(), sqlite3_reset};
    }
};

Store::Store(const std::string& path, int64_t mostBytes) : database_(std::make_unique<Database>()) {
    if (!path.empty()) MakePrivateFile(path);
    database_->Path = path.empty() ? ":memory:" : path;
    sqlite3* handle = nullptr;
    const int result = sqlite3_open_v2(database_->Path.c_str(), &handle, SQLITE_OPEN_READWRITE, nullptr);
    database_->Handle.reset(handle);
    database_->Check(result);
    sqlite3_busy_timeout(handle, 5000);
    database_->UseWriteAheadLog();
    Define("PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON;");
    // A pragma takes no parameters.
    database_->Execute(fmt::format("PRAGMA max_page_count = {}", mostBytes / Find("PRAGMA page_size")->Integer(0)).c_str());
}

Store::~Store() = default;

void Store::Define(Sql statements) {
    const std::lock_guard lock(database_->Mutex);
    database_->Execute(statements.Text);
}

int Store::Run(Sql sql, Parameters parameters) {
    const std::lock_guard lock(database_->Mutex);
    Query(sql, parameters);
    return sqlite3_changes(database_->Handle.get());
}

std::vector<Store::Row> Store::Query(Sql sql, Parameters parameters) {
    const std::lock_guard lock(database_->Mutex);
    const Statement statement = database_->Use(sql);
    if (sqlite3_bind_parameter_count(statement.get()) != std::ssize(parameters))
        throw std::logic_error(fmt::format("{} parameters do not fit \"{}\"", parameters.size(), sql.Text));
    int index = 0;
    for (const Value& value : parameters) database_->Check(Bind(statement.get(), ++index, value));

    std::vector<Row> rows;
    int result;
    while ((result = sqlite3_step(statement.get())) == SQLITE_ROW) rows.push_back(RowOf(statement.get()));
    database_->Check(result, SQLITE_DONE);
    return rows;
}

std::optional<Store::Row> Store::Find(Sql sql, Parameters parameters) {
    std::vector<Row> rows = Query(sql, parameters);
    return rows.empty() ? std::nullopt : std::optional(std::move(rows.front()));
}

void Store::Transaction(const std::function<void()>& work) {
    const std::lock_guard lock(database_->Mutex);
    if (database_->IsInTransaction()) return work();
    Run("BEGIN IMMEDIATE");
    try {
        work();
        Run("COMMIT");
    } catch (...) {
        if (database_->IsInTransaction()) Run("ROLLBACK");  // after some errors SQLite has rolled back already
        throw;
    }
}

}  // namespace engine
