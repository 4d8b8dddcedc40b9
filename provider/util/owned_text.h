#pragma once

#include <cstdlib>
#include <memory>

/// Frees a string that a C library allocated.
struct FreeText {
    void operator()(char* text) const { std::free(text); }
};
/// Owns a string that a C library allocated.
using OwnedText = std::unique_ptr<char, FreeText>;
