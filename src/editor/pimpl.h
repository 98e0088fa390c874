#pragma once
// A part of the editor whose insides only the files see that include the part's own header: `editor.h` merely declares its type,
// so that a change in one part rebuilds that part. Only editor.cpp includes the headers of all.

#include <memory>
#include <utility>

template <class Part>
class Pimpl {
public:
    template <class... Arguments>
    explicit Pimpl(Arguments&&... arguments) : part_(std::make_unique<Part>(std::forward<Arguments>(arguments)...)) {}

    // Whoever may only look at the editor may only look at its parts.
    Part* operator->() { return part_.get(); }
    const Part* operator->() const { return part_.get(); }
    Part& operator*() { return *part_; }
    const Part& operator*() const { return *part_; }

    // Starts afresh.
    template <class... Arguments>
    void renew(Arguments&&... arguments) {
        part_.reset();  // what the old one lent or holds is given back before the new one takes it
        part_ = std::make_unique<Part>(std::forward<Arguments>(arguments)...);
    }

private:
    std::unique_ptr<Part> part_;
};
