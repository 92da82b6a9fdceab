#pragma once

#include "Core/Utility/BaseArray.h"
#include "Core/Utility/BaseDictionary.h"
#include "Core/Utility/FunctionRef.h"

#include <cassert>
#include <optional>
#include <span>
#include <tuple>

class BaseBuffer;
class BaseDate;
struct sqlite3_stmt;

template <class T>
concept SQLObject = std::same_as<T, BaseString> || std::same_as<T, BaseNumber> ||
    std::same_as<T, BaseBuffer> || std::same_as<T, BaseDate> || std::same_as<T, BaseObject>;

// A column of the row that a statement has reached.
class SQLColumn {
public:
    // The dimension is that of the column's real numbers.
    SQLColumn(sqlite3_stmt* statement, int index, uint8_t dimension)
        : statement_(statement), index_(index), dimension_(dimension) {}

    int64_t integer() const; // 0 for NULL
    double real() const;     // NaN for NULL
    // Null for NULL. As a BaseObject the value is a number, a string or a buffer, as it was stored.
    template <SQLObject T>
    PN<T> object() const;

    // False for a NULL that the place can't hold.
    template <std::integral T>
    bool storeIn(T& place) const {
        place = static_cast<T>(integer());
        return true;
    }
    template <std::floating_point T>
    bool storeIn(T& place) const {
        place = static_cast<T>(real());
        return true;
    }
    template <SQLObject T>
    bool storeIn(PN<T>& place) const {
        place = object<T>();
        return true;
    }
    template <SQLObject T>
    bool storeIn(NN<T>& place) const {
        PN<T> value = object<T>();
        if (!value)
            return false;
        place = std::move(value).nonNull();
        return true;
    }
    template <SQLObject T>
    bool storeIn(std::optional<NN<T>>& place) const {
        if (PN<T> value = object<T>())
            place.emplace(std::move(value));
        return place.has_value();
    }

private:
    PN<BaseNumber> number(int storageClass) const;

    sqlite3_stmt* const statement_;
    const int index_;
    const uint8_t dimension_;
};
template <>
PN<BaseString> SQLColumn::object() const;
template <>
PN<BaseNumber> SQLColumn::object() const;
template <>
PN<BaseBuffer> SQLColumn::object() const;
template <>
PN<BaseDate> SQLColumn::object() const;
template <>
PN<BaseObject> SQLColumn::object() const;

template <class T>
concept SQLColumnPlace = !std::is_const_v<T> && requires(const SQLColumn& column, T& place) {
    column.storeIn(place);
};

template <class T>
concept SQLContainer = std::derived_from<T, BaseArray> || std::same_as<T, BaseDictionary>;
template <class T>
concept SQLContainerReference = ObjectReferenceArgument<T> &&
    SQLContainer<std::remove_pointer_t<decltype(std::declval<const T&>().get())>>;

// A lambda whose parameters have types: not `auto`.
template <class T>
concept SQLRowFunction = requires {
    &T::operator();
};

// What a statement that gives no row has done: `SQLCountChanges{&count}`.
struct SQLCountChanges {
    int32_t* count;
};
struct SQLLastInsertRowId {
    int64_t* id;
};

// One argument of a query, borrowed for the call: a value for one of its parameters, or a place for what it
// finds.
//
//   12, 1.5, "text", name, nullptr   a value: any number or text, and references to BaseString, BaseNumber,
//                                    BaseBuffer and BaseDate; NULL for null, NaN and other objects
//   &count, &depth, &name            a column of the only row: integers, real numbers, and references to the
//                                    same classes or to BaseObject; an NN refuses NULL
//   &row                             the only row: a PN<BaseDictionary>, null without a row
//   &rows, &names                    every row, in a new array: a PN<BaseArray> of dictionaries, or the only
//                                    column as a PN of a BaseTypedArray of BaseString or BaseNumber
//   row, rows, names                 the same, added to a dictionary or an array of the caller
//   [&](int64_t id, const PN<BaseString>& name) { ... }
//                                    every row, one at a time: its columns are the function's parameters, of
//                                    the types above. A function that answers false ends the query, which
//                                    has then succeeded
//
// Other threads wait with their queries while such a function runs; its own go through. Each row has an
// autorelease pool, so memory doesn't grow with their number.
class SQLArgument {
public:
    enum class Type : uint8_t {
        Value,
        Column,
        LastInsertRowId,
        CountChanges,
        Row,
        NewRow,
        Rows,
        Strings,
        Numbers,
        Function,
    };

    SQLArgument() = default;
    template <class T>
    SQLArgument(const T& value) : valueType_(formatArgumentType<T>()), value_(formatArgument(value)) {
        static_assert(formatArgumentType<T>() != FormatArgumentType::pointer, "not a place for a result");
    }
    template <SQLColumnPlace T>
    SQLArgument(T* place)
        : type_(Type::Column), place_(place), storeColumn_([](const SQLColumn& column, void* target) {
              return column.storeIn(*static_cast<T*>(target));
          }) {}
    SQLArgument(SQLLastInsertRowId place) : SQLArgument(place.id) { type_ = Type::LastInsertRowId; }
    SQLArgument(SQLCountChanges place) : SQLArgument(place.count) { type_ = Type::CountChanges; }
    template <SQLContainerReference Reference>
    SQLArgument(const Reference& container) : SQLArgument(ContainerType(), container.get()) {}
    template <std::derived_from<BaseArray> T>
    SQLArgument(PN<T>* newArray) : SQLArgument(ContainerType(), (*newArray = makeObject<T>()).get()) {}
    SQLArgument(PN<BaseDictionary>* newRow) : type_(Type::NewRow), place_(newRow) { *newRow = nullptr; }

    template <SQLRowFunction T>
    SQLArgument(const T& function)
        : type_(Type::Function), place_(const_cast<T*>(&function)),
          callWithRow_([](const void* target, ReadColumns read) {
              return RowCall<decltype(&T::operator())>::run(*static_cast<const T*>(target), read);
          }) {}

    Type type() const { return type_; }
    bool isContainer() const { return type_ >= Type::Row; }

    // Sets a parameter to the value; answers SQLite's result code.
    int bindTo(sqlite3_stmt* statement, int parameter) const;
    // False for a NULL that the place can't hold.
    bool store(const SQLColumn& column) const { return storeColumn_(column, place_); }
    template <class T>
    T& place() const {
        return *static_cast<T*>(place_);
    }
    // Runs the function with what `read` stores in a place for each of its parameters; answers whether it
    // wants more.
    using ReadColumns = FunctionRef<void(std::span<const SQLArgument> places)>;
    bool callWithRow(ReadColumns read) const { return callWithRow_(place_, read); }

private:
    template <class T>
    struct Parameter {
        T value{};
        const T& operator*() const { return value; }
    };
    template <class T>
    struct Parameter<NN<T>> {
        std::optional<NN<T>> value;
        const NN<T>& operator*() const { return *value; }
    };
    template <class Signature>
    struct RowCall;
    template <class T, class Result, class... Parameters>
    struct RowCall<Result (T::*)(Parameters...) const> {
        static bool run(const T& function, ReadColumns read);
    };

    struct ContainerType {};
    template <SQLContainer T>
    SQLArgument(ContainerType, T* container) : place_(container) {
        assert(container);
        if constexpr (std::same_as<T, BaseDictionary>)
            type_ = Type::Row;
        else if constexpr (std::same_as<T, BaseTypedArray<BaseString>>)
            type_ = Type::Strings;
        else if constexpr (std::same_as<T, BaseTypedArray<BaseNumber>>)
            type_ = Type::Numbers;
        else
            type_ = Type::Rows;
    }

    Type type_ = Type::Value;
    uint8_t valueType_ = FormatArgumentType::object; // as FormatArguments.h has it
    FormatArgument value_;
    void* place_ = nullptr;
    bool (*storeColumn_)(const SQLColumn& column, void* place) = nullptr;
    bool (*callWithRow_)(const void* function, ReadColumns read) = nullptr;
};

template <class T, class Result, class... Parameters>
bool SQLArgument::RowCall<Result (T::*)(Parameters...) const>::run(const T& function, ReadColumns read) {
    const BaseAutoreleasePool pool;
    std::tuple<Parameter<std::remove_cvref_t<Parameters>>...> columns;
    return std::apply(
        [&](auto&... column) {
            const SQLArgument places[] = {SQLArgument(&column.value)...};
            read(places);
            if constexpr (std::is_void_v<Result>) {
                function(*column...);
                return true;
            } else {
                return function(*column...);
            }
        },
        columns);
}
