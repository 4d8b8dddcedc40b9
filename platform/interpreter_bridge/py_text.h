// Texts of both sides. Bytes that are no UTF-8 survive both ways. Called with the interpreter lock held.
#pragma once

#include <Python.h>

#include <string>
#include <string_view>

namespace PyCppArdel {

/// A new text object; null with an interpreter error when there is no memory.
PyObject* MakeText(std::string_view text);

/// The text of a text object. Throws TypeMismatchException for half a surrogate pair, which has no bytes.
std::string GetText(PyObject* text);

}  // namespace PyCppArdel
