#pragma once

#include "platform/values/Check.h"
#include "platform/values/Error.h"

// A value, or the error that the outside world gave in its place. Reads as true when it went well.
template <class T>
class [[nodiscard]] Result {
public:
    template <class U = T>
    requires(std::convertible_to<U, T> && !std::same_as<std::remove_cvref_t<U>, Error> &&
             !std::same_as<std::remove_cvref_t<U>, Result>) Result(U&& value)
        : value_(std::in_place, std::forward<U>(value)) {}
    Result(Error error) : error_(std::move(error)) { CHECK(error_); }

    explicit operator bool() const { return value_.has_value(); }
    const Error& error() const { return error_; }  // "no error" when it went well

    const T& operator*() const& { return *operator->(); }
    T& operator*() & { return *operator->(); }
    T operator*() && { return std::move(*operator->()); }
    T* operator->() { return const_cast<T*>(std::as_const(*this).operator->()); }
    const T* operator->() const {
        if (!value_) fatal("the result is an error: " + error_.description());
        return &*value_;
    }
    T valueOr(T fallback) const& { return value_.value_or(std::move(fallback)); }
    T valueOr(T fallback) && { return std::move(value_).value_or(std::move(fallback)); }

private:
    std::optional<T> value_;
    Error error_;
};

template <>
class [[nodiscard]] Result<void> {
public:
    Result() = default;
    Result(Error error) : error_(std::move(error)) {}

    explicit operator bool() const { return !error_; }
    const Error& error() const { return error_; }
    void operator*() const {
        if (error_) fatal("the result is an error: " + error_.description());
    }

private:
    Error error_;
};

// The value of a Result; on an error returns that error to our caller.
#define TRY(...)                                   \
    __extension__({                                \
        auto tried_ = (__VA_ARGS__);               \
        if (!tried_) return Error(tried_.error()); \
        *std::move(tried_);                        \
    })
