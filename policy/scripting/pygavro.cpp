// The Python module libpygavro, which scripts use to read and change the host's cache of storage policies.
#include <boost/python.hpp>

#include "policy/gavro_lib.h"
#include "policy/scripting/record_list.h"

// Python calls this once, when a script first imports the module. The name must match the file
// name of the built library, or the import fails.
BOOST_PYTHON_MODULE(libpygavro) {
    namespace py = boost::python;
    using namespace TekuGavro;

    // Each record class gets a constructor without arguments, so scripts create an empty record
    // and then set its fields. The strings are the names that scripts use, so renaming a C++ field
    // doesn't require a change here, but changing a string breaks scripts.
    py::class_<GavroPolicyBlob>("GavroPolicyBlob")
        .def_readwrite("policyBlob", &GavroPolicyBlob::policyBlob)
        .def_readwrite("dsNamespace", &GavroPolicyBlob::dsNamespace);
    py::class_<GavroPolicyInfo>("GavroPolicyInfo")
        .def_readwrite("policyBlobs", &GavroPolicyInfo::policyBlobs)
        .def_readwrite("policyName", &GavroPolicyInfo::policyName)
        .def_readwrite("policyId", &GavroPolicyInfo::policyId)
        .def_readwrite("policyDescription", &GavroPolicyInfo::policyDescription)
        .def_readwrite("generationNumber", &GavroPolicyInfo::generationNumber);
    py::class_<GavroDatastoreInfo>("GavroDatastoreInfo")
        .def_readwrite("datastoreUrl", &GavroDatastoreInfo::datastoreUrl)
        .def_readwrite("dsNamespace", &GavroDatastoreInfo::dsNamespace)
        .def_readwrite("defaultPolicyId", &GavroDatastoreInfo::defaultPolicyId);
    py::class_<GavroTekuConfHash>("GavroTekuConfHash")
        .def_readwrite("policyInfoHash", &GavroTekuConfHash::policyInfoHash)
        .def_readwrite("dsInfoHash", &GavroTekuConfHash::dsInfoHash);

    // A function pointer carries no default arguments, so scripts must pass every argument.
    py::def("GetPexaPolicyBlobById", GavroLib::GetPexaPolicyBlobById);
    py::def("GetPexaPolicyBlobByName", GavroLib::GetPexaPolicyBlobByName);
    py::def("GetDefaultPolicyBlob", GavroLib::GetDefaultPolicyBlob);
    py::def("GetPolicyBlobById", GavroLib::GetPolicyBlobById);
    py::def("GetDbHash", GavroLib::GetDbHash);
    py::def("AddPolicyInfo", GavroLib::AddPolicyInfo);
    py::def("AddDatastoreInfo", GavroLib::AddDatastoreInfo);
    py::def("ListDatastoreInfo", GavroLib::ListDatastoreInfo);
    py::def("ListPolicyInfo", GavroLib::ListPolicyInfo);
    py::def("Init", GavroLib::Init);
    py::def("Reset", GavroLib::Reset);

    // Boost.Python looks up a class when a value is converted, not when a function is defined, so
    // the lists can be registered after the functions that use them. This module registers no
    // conversion from a plain Python list.
    RecordList<GavroPolicyBlob>::Register("GavroPolicyBlobVector");
    RecordList<GavroPolicyInfo>::Register("GavroPolicyInfoVector");
    RecordList<GavroDatastoreInfo>::Register("GavroDatastoreInfoVector");
}
