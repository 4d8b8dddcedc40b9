// The Python interpreter as a program of this build. Scripts need it to load modules that were built with a sanitizer,
// because the whole program must use the same sanitizer.

#include <Python.h>

int main(int argc, char** argv) { return Py_BytesMain(argc, argv); }
