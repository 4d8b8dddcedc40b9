// The interpreter for scripts that load this build's modules: a sanitized module needs a sanitized program.

#include <Python.h>

int main(int argc, char** argv) { return Py_BytesMain(argc, argv); }
