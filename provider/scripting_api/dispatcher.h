#pragma once

#include <Python.h>

namespace PyPexa {

/// The functions that scripts see, up to an empty row.
PyMethodDef* GetFunctionTable();

}  // namespace PyPexa
