// A small database file that several processes of the user work with at once.
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <mutex>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

struct sqlite3;

namespace platform {

class Database {
public:
    using Value = std::variant<std::monostate, int64_t, std::string>;
    using Row = std::vector<Value>;

    // In memory, for this process alone, when the path is empty or the file can't
    // be used. The tables are made when the file is new.
    Database(const std::string& path, const char* tables);
    ~Database();
    Database(const Database&) = delete;
    Database& operator=(const Database&) = delete;

    // One statement with a value for each "?". No rows when it fails.
    std::vector<Row> run(const char* statement, std::initializer_list<Value> values = {});
    // All statements of the call-back count, or none: when it answers false or
    // the file can't be written. No other process changes anything meanwhile.
    bool change(const std::function<bool()>& statements);

private:
    sqlite3* database_ = nullptr;
    std::recursive_mutex lock_;
    bool failed_ = false;
};

inline int64_t numberIn(const Database::Value& value)
{
    const int64_t* number = std::get_if<int64_t>(&value);
    return number ? *number : 0;
}

inline std::string textIn(const Database::Value& value)
{
    const std::string* text = std::get_if<std::string>(&value);
    return text ? *text : std::string();
}

}
