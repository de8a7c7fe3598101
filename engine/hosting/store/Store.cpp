/*
 * Wraps one SQLite database, in a file or in memory, and turns SQLite's errors into StoreError.
 * Opening a file happens under a folder lock, where a missing database is made and an empty or
 * damaged one may be set aside. After that, Run and Find go through Query, which reuses prepared
 * statements and reads all rows while it holds the mutex. A commit normally waits for the disk;
 * within Frame it doesn't, and one sync of the journal at the end makes up for it.
 */
#include "engine/hosting/Store.h"

#include "engine/storage/DataFiles.h"
#include "engine/storage/OpenFile.h"

#include <fcntl.h>
#include <fmt/core.h>
#include <sqlite3.h>

#include <chrono>
#include <filesystem>
#include <map>
#include <mutex>
#include <thread>

namespace engine {

namespace {

using Statement = std::unique_ptr<sqlite3_stmt, int (*)(sqlite3_stmt*)>;
using Handle = std::unique_ptr<sqlite3, int (*)(sqlite3*)>;

StoreError Failure(const std::string& path, const char* why) {
    return StoreError(fmt::format("The database {}: {}", path, why));
}

Handle Open(const std::string& path) {
    sqlite3* handle = nullptr;
    const int result = sqlite3_open_v2(path.c_str(), &handle, SQLITE_OPEN_READWRITE, nullptr);
    // SQLite usually gives a handle even when opening fails, so it gets its owner before the
    // result is checked. Without SQLITE_OPEN_CREATE a missing file is an error.
    Handle opened(handle, sqlite3_close);
    if (result != SQLITE_OK) throw Failure(path, sqlite3_errstr(result));
    sqlite3_busy_timeout(handle, 5000);
    return opened;
}

// Only a file that can be read and makes no sense is damaged. Its journal is left as it is.
bool IsDamaged(const std::string& path) {
    const Handle handle = Open(path);
    // Closing the last connection would otherwise copy the journal into the database and delete
    // it, before SetAside can keep both.
    sqlite3_db_config(handle.get(), SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, static_cast<int*>(nullptr));
    bool isSound = false;
    const auto take = [](void* isSound, int, char** columns, char**) {
        *static_cast<bool*>(isSound) = std::string_view(columns[0]) == "ok";
        return 0;
    };
    const int result = sqlite3_exec(handle.get(), "PRAGMA quick_check(1)", take, &isSound, nullptr);
    // Other results, such as a lock that didn't go away or a failed read, don't prove damage, so
    // the file stays in its place.
    return result == SQLITE_CORRUPT || result == SQLITE_NOTADB || (result == SQLITE_OK && !isSound);
}

void SetAside(const std::string& path) {
    const std::string kept = DataFiles::SetAsideAt(path);
    // SQLite looks for a journal under the database's name plus "-wal". Commits that are only in
    // the journal would be lost to the kept copy if it didn't move along.
    if (std::filesystem::exists(path + "-wal")) std::filesystem::rename(path + "-wal", kept + "-wal");
    std::filesystem::remove(path + "-shm");  // is made from the journal
}

Handle OpenWithLog(const std::string& path) {
    Handle handle = Open(path);
    if (sqlite3_exec(handle.get(), "PRAGMA journal_mode = WAL", nullptr, nullptr, nullptr) != SQLITE_OK)
        throw Failure(path, sqlite3_errmsg(handle.get()));
    return handle;
}

// Nobody sees a file that is half made, also when the disk is full or the process dies. SQLite gives its journals the rights of
// the database file.
void Make(const std::string& path) {
    const std::string draft = path + ".new";
    // Open creates no files, so the draft must exist first. O_TRUNC drops what an interrupted
    // attempt left.
    OpenFile(draft, O_WRONLY | O_CREAT | O_TRUNC);
    // The connection closes at the end of this statement, which brings everything into the draft
    // itself before it is renamed. Setting the journal mode also writes the first page, so the new
    // file isn't empty.
    OpenWithLog(draft);
    // This must come before the rename, or SQLite could apply the old journal to the new database.
    std::filesystem::remove(path + "-wal");  // left of a database that somebody has removed
    std::filesystem::rename(draft, path);
}

Handle OpenOrMake(const std::string& path, Store::Damaged damaged) {
    // Held until the return, so that checking, setting aside and making are one step for all who
    // take this lock. A bare name like "city.db" has an empty parent path, hence the absolute one.
    const FolderLock lock(std::filesystem::absolute(path).parent_path());
    if (std::filesystem::exists(path)) {
        // SQLite takes a file of zero bytes for a sound new database, so IsDamaged wouldn't notice
        // it.
        const bool isEmpty = std::filesystem::is_empty(path);
        if (damaged == Store::Damaged::IsSetAside && (isEmpty || IsDamaged(path))) SetAside(path);
        else if (isEmpty) throw Failure(path, "it is empty. Put a copy in its place, or remove it");
    }
    if (!std::filesystem::exists(path)) Make(path);
    return OpenWithLog(path);
}

int Bind(sqlite3_stmt* statement, int index, const Store::Value& value) {
    if (const auto* integer = std::get_if<int64_t>(&value)) return sqlite3_bind_int64(statement, index, *integer);
    if (const auto* real = std::get_if<double>(&value)) return sqlite3_bind_double(statement, index, *real);
    // SQLITE_STATIC makes no copy, so the value must live until the last step. Query's parameters
    // do, and the next Query binds all of them anew before it steps.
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
    // Text and blobs both become strings. The length comes from SQLite, so zeros inside are kept.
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
    // Must stay declared before Prepared: members go in reverse order, and sqlite3_close refuses
    // while statements are left.
    Handle Connection;
    int64_t MostPages = 0;
    // Recursive, because the work of a Transaction or Frame calls Run and Query, which lock it
    // again.
    std::recursive_mutex Mutex{};
    std::map<const char*, Statement> Prepared{};  // by the address of the literal
    bool IsInFrame = false, OwesSync = false;
    int TriesLeft = 0;  // to get past another program's lock

    void Check(int result, int expected = SQLITE_OK) const {
        if (result != expected) throw Failure(Path, sqlite3_errmsg(Connection.get()));
    }
    void Execute(const char* text) const { Check(sqlite3_exec(Connection.get(), text, nullptr, nullptr, nullptr)); }
    bool IsInTransaction() const { return !sqlite3_get_autocommit(Connection.get()); }

    // All calls of a frame share its tries.
    static int WaitForLock(void* database, int tries) {
        constexpr int TriesOfACall = 500;
        auto& self = *static_cast<Database*>(database);
        // SQLite counts tries from 0 for each lock it waits for. Outside a frame that refills the
        // tries, 500 times 10 ms or about 5 seconds; a frame has 10, about 100 ms in all.
        // Returning 0 makes the call fail as busy.
        if (!self.IsInFrame && tries == 0) self.TriesLeft = TriesOfACall;
        if (self.TriesLeft == 0) return 0;
        --self.TriesLeft;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        return 1;
    }
    void SyncJournal() const {
        sqlite3_file* journal = nullptr;
        sqlite3_file_control(Connection.get(), "main", SQLITE_FCNTL_JOURNAL_POINTER, &journal);
        // A database in memory, or one whose journal isn't open yet, has no file to sync.
        const bool isFile = journal && journal->pMethods;
        const int result = isFile ? journal->pMethods->xSync(journal, SQLITE_SYNC_NORMAL) : SQLITE_OK;
        if (result != SQLITE_OK) throw Failure(Path, sqlite3_errstr(result));
    }

    // While it lives, a commit writes the journal, and doesn't wait for the disk.
    struct Frame {
        Database& Of;
        // Counts the rows changed since the connection opened, so a different number at the end
        // means that the frame wrote. It needs Of, which therefore is declared first.
        const int Changes = sqlite3_total_changes(Of.Connection.get());

        explicit Frame(Database& database) : Of(database) {
            constexpr int TriesOfAFrame = 10;
            // Comes first because it can throw, and then no destructor runs to take IsInFrame
            // back. SQLite refuses this change inside a transaction, so a frame has to begin
            // outside of one.
            Of.Execute("PRAGMA synchronous = NORMAL");
            Of.IsInFrame = true;
            Of.TriesLeft = TriesOfAFrame;
        }
        ~Frame() {
            Of.IsInFrame = false;
            Of.OwesSync |= sqlite3_total_changes(Of.Connection.get()) != Changes;
            // The result isn't checked, since an exception from a destructor would end the
            // program.
            sqlite3_exec(Of.Connection.get(), "PRAGMA synchronous = FULL", nullptr, nullptr, nullptr);
        }
        Frame(const Frame&) = delete;
    };

    // The statement is reset when the result goes, and stays prepared.
    Statement Use(Sql sql) {
        if (!Prepared.contains(sql.Text)) {
            sqlite3_stmt* made = nullptr;
            // Only the first statement of a text is prepared. Define takes several, because it
            // uses sqlite3_exec.
            Check(sqlite3_prepare_v2(Connection.get(), sql.Text, -1, &made, nullptr));
            Prepared.emplace(sql.Text, Statement(made, sqlite3_finalize));
        }
        return {Prepared.at(sql.Text).get(), sqlite3_reset};
    }
};

Store::Store(const std::string& path, int64_t mostBytes, Damaged damaged)
    : database_(path.empty() ? new Database{"in memory", Open(":memory:")} : new Database{path, OpenOrMake(path, damaged)}) {
    // Replaces the timeout that Open set. SQLite keeps the pointer, so the Database must not move
    // while the connection lives.
    sqlite3_busy_handler(database_->Connection.get(), Database::WaitForLock, database_.get());
    Define("PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON;");
    // With pages of 4096 bytes, 1048576 bytes give 256 pages; a remainder is cut off.
    database_->MostPages = mostBytes / Find("PRAGMA page_size")->Integer(0);
    database_->Execute(fmt::format("PRAGMA max_page_count = {}", database_->MostPages).c_str());  // it takes no parameters
}

Store::~Store() = default;

void Store::Define(Sql statements) {
    const std::lock_guard lock(database_->Mutex);
    database_->Execute(statements.Text);
}

int Store::Run(Sql sql, Parameters parameters) {
    const std::lock_guard lock(database_->Mutex);
    Query(sql, parameters);
    // Read under the same lock, so no other thread's change comes between. After a statement that
    // changes no rows by its nature, such as BEGIN, it is still the number of an earlier one.
    return sqlite3_changes(database_->Connection.get());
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

double Store::Fullness() {
    const auto used = Find("SELECT page_count - freelist_count FROM pragma_page_count, pragma_freelist_count");
    // Free pages count as room: 200 pages with 50 free, of at most 600, give 0.25.
    return static_cast<double>(used->Integer(0)) / static_cast<double>(database_->MostPages);
}

void Store::Transaction(const std::function<void()>& work) {
    const std::lock_guard lock(database_->Mutex);
    // An inner transaction joins the outer one. Its changes are committed or rolled back with
    // that, and an exception caught in between undoes nothing.
    if (database_->IsInTransaction()) return work();
    // Takes the write lock at once, so waiting for another program happens here and not halfway
    // through the work.
    Run("BEGIN IMMEDIATE");
    try {
        work();
        Run("COMMIT");
    } catch (...) {
        if (database_->IsInTransaction()) Run("ROLLBACK");  // after some errors SQLite has rolled back already
        throw;
    }
}

void Store::Frame(const std::function<void()>& work) {
    const std::lock_guard lock(database_->Mutex);
    {
        // The block ends before OwesSync is read, because the frame's destructor sets it.
        const Database::Frame frame(*database_);
        work();
    }
    if (!database_->OwesSync) return;
    database_->SyncJournal();
    // Cleared only after a sync that worked. If the sync or the work throws, the debt stays for
    // the next Frame.
    database_->OwesSync = false;
}

}  // namespace engine
