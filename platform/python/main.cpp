// A Python interpreter that is built with the same sanitizer as the modules of this build. Other interpreters can't
// load modules that were built with a sanitizer. In a daemon's scripts, sys.executable is the path of this program.

#include <Python.h>

int main(int argc, char** argv) { return Py_BytesMain(argc, argv); }
