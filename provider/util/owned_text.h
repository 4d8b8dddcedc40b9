#pragma once

#include <cstdlib>
#include <memory>

/// A text that a library allocated, freed at the end of its scope.
struct FreeText {
    void operator()(char* text) const { std::free(text); }
};
using OwnedText = std::unique_ptr<char, FreeText>;
