#pragma once

#include <cstdlib>
#include <memory>

/// Frees a text that a C library has allocated.
struct FreeText {
    void operator()(char* text) const { std::free(text); }
};
/// Owns a text that a C library has allocated, and frees it at the end of the scope.
using OwnedText = std::unique_ptr<char, FreeText>;
