// Converts text between Python and C++. Bytes that aren't valid UTF-8 are preserved in both directions. The caller must
// hold the interpreter lock.
#pragma once

#include <Python.h>

#include <string>
#include <string_view>

namespace PyCppArdel {

/// Returns a new Python string. If there isn't enough memory, returns null and sets the Python error.
PyObject* MakeText(std::string_view text);

/// Returns the content of a Python string. Throws TypeMismatchException if the string contains unpaired surrogates,
/// except for those that Python uses to represent invalid bytes.
std::string GetText(PyObject* text);

}  // namespace PyCppArdel
