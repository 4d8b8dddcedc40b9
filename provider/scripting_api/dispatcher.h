#pragma once

#include <Python.h>

namespace PyPexa {

/// Returns the table of all functions that scripts can call. It ends with an empty row.
PyMethodDef* GetFunctionTable();

}  // namespace PyPexa
