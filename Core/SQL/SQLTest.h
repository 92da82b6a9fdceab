#pragma once

#include "Core/IO/FileTest.h"
#include "Core/SQL/SQLTransaction.h"
#include "Core/Utility/JSONTest.h"
#include "Core/Utility/TestSupport.h"

#include <sqlite3.h>

// The base of tests with databases: the file "log.sqlite" with a table of dives, and a way around the engine.
class SQLTest : public FileTest {
protected:
    static bool createSchema(const NN<SQLWrapper>& database) {
        return SQLWrapper::executeQuery(database, "CREATE TABLE dives(site TEXT, depth REAL_m)"_S);
    }
    PN<SQLWrapper> openLog(SQLMode mode = 0) const {
        return SQLWrapper::open(path("log.sqlite"), mode, &createSchema);
    }
    static bool addDive(const PN<SQLWrapper>& log, TextView site) {
        return SQLWrapper::executeQuery(log, "INSERT INTO dives VALUES(?,?)"_S, site, 18.5);
    }

    // Another program that uses a database of the test's folder.
    class OtherProgram {
    public:
        explicit OtherProgram(const NN<BaseString>& path) { sqlite3_open(path->bytes(), &connection_); }
        ~OtherProgram() { sqlite3_close(connection_); }
        OtherProgram(const OtherProgram&) = delete;
        OtherProgram& operator=(const OtherProgram&) = delete;

        // The first column of all rows, each with a space behind it, or SQLite's message.
        std::string run(const char* query) const {
            std::string result;
            const auto addRow = [](void* text, int, char** values, char**) {
                static_cast<std::string*>(text)->append(values[0] ? values[0] : "NULL").append(" ");
                return 0;
            };
            return sqlite3_exec(connection_, query, addRow, &result, nullptr) == SQLITE_OK
                       ? result
                       : sqlite3_errmsg(connection_);
        }

    private:
        sqlite3* connection_ = nullptr;
    };
    std::string storedSites() const {
        return OtherProgram(path("log.sqlite")).run("SELECT site FROM dives ORDER BY site");
    }
};
