#pragma once

#include "Core/SQL/SQLWrapper.h"

// Changes that are kept together or not at all, for one scope of one thread:
//
//   SQLTransaction transaction(log, "DeleteEntry");
//   if (!SQLWrapper::executeQuery(log, "DELETE FROM dives WHERE uuid=?"_S, uuid)) {
//       transaction.rollback();
//       return false;
//   }
//   return transaction.commit();
//
// Other threads wait with their queries until the end. With a name it may lie inside another transaction.
// When SQLite rolls it back by itself, for example because the disk is full, all further queries fail until
// the end.
class SQLTransaction {
public:
    // When the outermost transaction keeps other connections, as of another program, from writing. One that
    // has read before its first change fails at that change when another connection is about to write.
    enum class Lock : uint8_t {
        AtFirstChange,
        AtOnce, // waits for the others; when that takes too long, all queries until the end fail
    };
    explicit SQLTransaction(const PN<SQLWrapper>& database, LiteralString savepoint = "",
                            Lock lock = Lock::AtFirstChange);
    // Commits what is still open, or rolls it back when an exception ends the scope.
    ~SQLTransaction();
    SQLTransaction(const SQLTransaction&) = delete;
    SQLTransaction& operator=(const SQLTransaction&) = delete;

    // Whether the changes are kept; when they can't be, they are rolled back. Whoever reports success asks
    // here.
    bool commit();
    void rollback();

private:
    bool run(const NN<BaseString>& statement) const noexcept;
    void undo() const;
    void end();

    const char* savepoint_;    // empty for a plain transaction
    const int exceptionCount_; // in flight at the start
    const Owned<SQLWrapper> database_;
    std::unique_lock<std::recursive_mutex> lock_; // held while the transaction is open
    bool isOutermost_ = false;                    // none was open before
};
