// A fuzz test for the SOAP reader, which gets random bytes as its text. The reader must return a value or throw a
// RuntimeFault. If it returns a value, writing the value and reading it again must not change it.
#include <cstdint>
#include <cstdlib>
#include <string>

#include "platform/object_framework/base_faults.h"
#include "platform/object_framework/call_text.h"
#include "platform/object_framework/soap_reader.h"
#include "platform/object_framework/soap_writer.h"
#include "platform/object_framework/testing/sample.h"

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
    const std::string text(reinterpret_cast<const char*>(data), size);
    try {
        if (text.starts_with("<call")) {
            Ardel::CallRequest call(text);
            call.GetUser("");
            call.ReadContext();
            call.ReadArguments();
            return 0;
        }
        const Welmo::Ref<Ardel::Any> value = Ardel::DeserializeSoapToObject(text);
        const std::string written = Ardel::SerializeObjectToSoap(value.Get(), Sample::officialVersions[0]);
        const Welmo::Ref<Ardel::Any> read = Ardel::DeserializeSoapToObject(written);
        if (Ardel::SerializeObjectToSoap(read.Get(), Sample::officialVersions[0]) != written) std::abort();
    } catch (const Ardel::RuntimeFault::Exception&) {
        // This is the expected result for an invalid text.
    }
    return 0;
}
