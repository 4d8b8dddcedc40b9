"""Generates the C++ code of a library from its schema files.

    generate.py OUTPUT --registration FILE --skeletons FILE --library FILE... [--library FILE...]

Each --library lists the schema files of one library, relative to the current directory. The last library is the one to
generate. The others are the libraries that it uses, each after those that it uses itself.

For each folder/file.schema, the generator writes OUTPUT/folder/file.h and OUTPUT/folder/file.cpp. It writes the
registration of all types and the skeletons of all interfaces to the other two files, which are relative to OUTPUT.
Files whose contents haven't changed are not written, so that the build doesn't compile them again.
"""
import argparse
import pathlib
import sys

from emit_library import declare_versions, define_versions, emit_registration, emit_skeletons
from emit_types import emit_header, emit_source
from model import Library, header_of
from syntax import SchemaError, parse_file


def write(path, lines):
    content = "\n".join(lines) + "\n"
    path.parent.mkdir(parents=True, exist_ok=True)
    if not path.exists() or path.read_text() != content:
        path.write_text(content)


def generate(output, library, registration, skeletons):
    for file in library.files:
        header = header_of(file.path)
        types = [type_ for type_ in library.own_types if type_.header == header]
        declarations, definitions = [f"// Generated from {file.path}.", "#pragma once"], [f'#include "{header}"']
        if types:
            declarations = emit_header(file.path, types)
            definitions = emit_source(file.path, types)
        if file.version_tables:
            declarations += declare_versions(library, file.version_tables)
            definitions += define_versions(library, file.version_tables)
        write(output / header, declarations)
        write(output / header.replace(".h", ".cpp"), definitions)
    write(output / registration, emit_registration(library))
    write(output / skeletons, emit_skeletons(library))


def main():
    parser = argparse.ArgumentParser()
    parser.add_argument("output", type=pathlib.Path)
    parser.add_argument("--library", action="append", nargs="+", required=True)
    parser.add_argument("--registration", required=True)
    parser.add_argument("--skeletons", required=True)
    arguments = parser.parse_args()
    libraries = []
    try:
        for names in arguments.library:
            files = [parse_file(name, pathlib.Path(name).read_text()) for name in names]
            libraries.append(Library(files, libraries))
    except SchemaError as error:
        sys.exit(str(error))
    generate(arguments.output, libraries[-1], arguments.registration, arguments.skeletons)


if __name__ == "__main__":
    main()
