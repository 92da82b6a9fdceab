#include "Core/SQL/SQLTransaction.h"

#include "Core/SQL/SQLException.h"
#include "Core/Utility/BaseThread.h"

#include <sqlite3.h>

#include <exception>

SQLTransaction::SQLTransaction(const PN<SQLWrapper>& database, LiteralString savepoint, Lock lock)
    : savepoint_(savepoint.text()), exceptionCount_(std::uncaught_exceptions()), database_(database) {
    if (!database)
        return;
    lock_ = std::unique_lock(database->lock_);
    isOutermost_ = sqlite3_get_autocommit(database->connection_) && !database->hasTransaction_;
    const bool locksAtOnce = isOutermost_ && lock == Lock::AtOnce;
    if (locksAtOnce)
        savepoint_ = ""; // only a plain transaction can do so
    const bool isOpen = run(locksAtOnce   ? "BEGIN IMMEDIATE"_S
                            : *savepoint_ ? BaseString::stringWithFormat("SAVEPOINT %s", savepoint_)
                                          : "BEGIN"_S);
    if (isOutermost_)
        database->hasTransaction_ = true; // without one, too: what follows must not be kept by itself
    else if (!isOpen)
        lock_.unlock();
}

SQLTransaction::~SQLTransaction() {
    if (std::uncaught_exceptions() > exceptionCount_)
        rollback();
    else
        commit();
}

bool SQLTransaction::commit() {
    if (!lock_.owns_lock())
        return false;
    // A commit that fails, for example because somebody reads the database, leaves the transaction open.
    const bool isCommitted =
        run(*savepoint_ ? BaseString::stringWithFormat("RELEASE SAVEPOINT %s", savepoint_) : "COMMIT"_S);
    if (!isCommitted)
        undo();
    end();
    return isCommitted;
}

void SQLTransaction::rollback() {
    if (!lock_.owns_lock())
        return;
    undo();
    end();
}

void SQLTransaction::end() {
    if (isOutermost_)
        database_->hasTransaction_ = false;
    lock_.unlock();
}

void SQLTransaction::undo() const {
    if (sqlite3_get_autocommit(database_->connection_))
        return; // SQLite has rolled back by itself
    // Releasing the outermost savepoint would be a commit, which can fail again.
    if (isOutermost_)
        run("ROLLBACK"_S);
    else if (run(BaseString::stringWithFormat("ROLLBACK TO %s", savepoint_)))
        run(BaseString::stringWithFormat("RELEASE %s", savepoint_));
}

// Nothing leaves it: a destructor calls it, also on a thread that has been asked to stop.
bool SQLTransaction::run(const NN<BaseString>& statement) const noexcept {
    try {
        return SQLWrapper::executeQuery(database_, statement);
    } catch (const BaseException& exception) {
        exception.log();
    } catch (const ThreadCancelException&) {
        // The thread's next wait throws it again.
    }
    return false;
}
