#pragma once

#include <boost/python.hpp>
#include <string>
#include <vector>

namespace TekuGavro {

/// Makes std::vector<Record> available to Python scripts as a list class. Records are copied when scripts read or write
/// them.
template <typename Record>
class RecordList {
public:
    using Vector = std::vector<Record>;

    static void Register(const char* name) {
        namespace py = boost::python;
        py::class_<Vector>(name)
            .def("__len__", &Vector::size)
            .def("clear", &Vector::clear)
            .def("append", Append, py::with_custodian_and_ward<1, 2>())
            .def("__getitem__", GetItem)
            .def("__setitem__", SetItem, py::with_custodian_and_ward<1, 3>())
            .def("__delitem__", DeleteItem)
            .def("__iter__", Iterate)
            .def("__contains__", Contains);
    }

private:
    static void Append(Vector& records, const Record& record) { records.push_back(Record(record)); }
    static Record GetItem(const Vector& records, int index) { return records[Position(records, index)]; }
    static void SetItem(Vector& records, int index, const Record& record) {
        records[Position(records, index)] = Record(record);
    }
    static void DeleteItem(Vector& records, int index) { records.erase(records.begin() + Position(records, index)); }

    /// Returns an iterator that accesses the list by index, so that a script can change the list while it iterates over
    /// it.
    static boost::python::object Iterate(const boost::python::object& list) {
        return boost::python::object(boost::python::handle<>(PySeqIter_New(list.ptr())));
    }

    /// Always returns false: a record is equal only to itself, and the list contains only copies.
    static bool Contains(const Vector&, const boost::python::object&) { return false; }

    static int Position(const Vector& records, int index) {
        const int size = static_cast<int>(records.size());
        const int position = index < 0 ? index + size : index;
        if (position >= 0 && position < size) return position;
        PyErr_SetString(PyExc_IndexError, "Index out of range");
        throw boost::python::error_already_set();
    }
};

}  // namespace TekuGavro
