// Measures the framework's most frequent operations, and compares them with minimal C++ code that doesn't use the
// framework.
#include <sys/socket.h>
#include <unistd.h>

#include <charconv>
#include <memory>
#include <optional>
#include <pugixml.hpp>
#include <string>
#include <vector>

#include "platform/object_framework/adapter_server.h"
#include "platform/object_framework/call_text.h"
#include "platform/object_framework/soap_reader.h"
#include "platform/object_framework/soap_writer.h"
#include "platform/object_framework/socket_adapter.h"
#include "platform/object_framework/testing/painter.h"
#include "platform/object_framework/testing/storage_host.h"
#include "platform/runtime/application.h"
#include "platform/runtime/testing/compare.h"
#include "platform/runtime/testing/run_together.h"
#include "platform/runtime/thread.h"

namespace {

using Welmo::Ref;
using Welmo::Test::Compare;
using Welmo::Test::RunTogether;

// The same data as Sample::StorageHost, in plain C++ structures.
struct PlainIssue {
    std::string id, severity;
    int count;
    std::optional<std::string> text;
    bool operator==(const PlainIssue&) const = default;
};
struct PlainDisk {
    std::string name, uuid;
    std::optional<std::string> vendor, model;
    long capacity;
    int blockSize;
    std::optional<int> queueDepth;
    bool ssd;
    std::optional<bool> mounted;
    float usedShare;
    std::vector<std::string> tags;
    std::vector<PlainIssue> issues;
    bool operator==(const PlainDisk&) const = default;
};
struct PlainHost {
    std::string name;
    std::vector<PlainDisk> disks;
    bool operator==(const PlainHost&) const = default;
};

// Builds the test data: 16 disks with four issues each, so 64 issues in all. Every optional member
// gets a value, which MakeHost() relies on.
PlainHost MakePlainHost() {
    PlainHost host{"host-17.storage.example", {}};
    for (int i = 0; i < 16; i++) {
        const std::string number = std::to_string(i + 10);
        PlainDisk disk{"naa.600508b1001c4f2a39a1" + number,
                       "52d4e7c1-8a0b-1f3e-9c55-0123456789" + number,
                       "vendor",
                       "model-960",
                       960'197'124'096,
                       512,
                       32,
                       i < 4,
                       true,
                       0.25F,
                       {"rack-12", "capacity", "checked"},
                       {}};
        for (int j = 0; j < 4; j++) {
            disk.issues.push_back({"issue-" + std::to_string(j), "warning", j, "The disk answered late this hour"});
        }
        host.disks.push_back(disk);
    }
    return host;
}

// Copies the plain data into framework objects. It dereferences the optional members without a
// check, so each must have a value. A member that is added to the plain structures must be copied
// here and written in WriteByHand(), or the two sides no longer do the same work.
Ref<Sample::StorageHost> MakeHost(const PlainHost& plain) {
    Ref<Sample::StorageHost> host(new Sample::StorageHost);
    host->name = plain.name;
    for (const PlainDisk& from : plain.disks) {
        const Ref<Sample::StorageHostDisk> disk(new Sample::StorageHostDisk);
        disk->name = from.name;
        disk->uuid = from.uuid;
        disk->vendor = *from.vendor;
        disk->model = *from.model;
        disk->capacity = from.capacity;
        disk->blockSize = from.blockSize;
        disk->queueDepth = *from.queueDepth;
        disk->ssd = from.ssd;
        disk->mounted = *from.mounted;
        disk->usedShare = from.usedShare;
        disk->GetTags()->assign(from.tags.begin(), from.tags.end());
        for (const PlainIssue& issue : from.issues) {
            const Ref<Sample::StorageHostDiskIssue> copy(new Sample::StorageHostDiskIssue);
            copy->id = issue.id;
            copy->severity = issue.severity;
            copy->count = issue.count;
            copy->text = *issue.text;
            disk->GetIssues()->push_back(copy);
        }
        host->GetDisks()->push_back(disk);
    }
    return host;
}

// The next functions write these structures as XML, as hand-written code would do it without the framework.
void Write(std::string& out, const char* name, const std::string& value) {
    out.append("<").append(name).append(">");
    // Marks the first character that isn't copied yet. For a&b, the loop finds the special
    // character at index 1, copies a, adds the escape and moves the mark to 2; the append after
    // the loop then adds b.
    std::size_t written = 0;
    for (std::size_t i = value.find_first_of("&<>\r"); i != std::string::npos;
         i = value.find_first_of("&<>\r", i + 1)) {
        out.append(value, written, i - written);
        // A carriage return needs an escape because XML parsers turn a raw one into a line feed.
        out += value[i] == '&' ? "&amp;" : value[i] == '<' ? "&lt;" : value[i] == '>' ? "&gt;" : "&#13;";
        written = i + 1;
    }
    out.append(value, written).append("</").append(name).append(">");
}
template <class Number>
void Write(std::string& out, const char* name, Number value) {
    // Enough for the longest long, which has 20 characters with its sign, and for a float.
    // to_chars() writes no terminating zero, so the pointer that it returns marks the end of the
    // text.
    char buffer[32];
    out.append("<").append(name).append(">");
    out.append(buffer, std::to_chars(buffer, buffer + sizeof(buffer), value).ptr);
    out.append("</").append(name).append(">");
}
// A bool needs its own function because to_chars() doesn't accept one. As a non-template, this
// overload wins over the template above.
void Write(std::string& out, const char* name, bool value) {
    out.append("<").append(name).append(value ? ">true</" : ">false</").append(name).append(">");
}
template <class T>
void Write(std::string& out, const char* name, const std::optional<T>& value) {
    // An empty value writes no element at all. The overloads for numbers, bool and std::string
    // must be declared above this template, because later ones wouldn't be found for these types.
    if (value) Write(out, name, *value);
}

// Must produce the same bytes as the framework's writer, since CompareValues() compares the two
// texts. This also fixes the order of the elements and the attributes of the root.
std::string WriteByHand(const PlainHost& host) {
    std::string out = R"(<object xmlns="urn:sample" version="sample.version.version2" type="StorageHost">)";
    Write(out, "name", host.name);
    for (const PlainDisk& disk : host.disks) {
        out += "<disks>";
        Write(out, "name", disk.name);
        Write(out, "uuid", disk.uuid);
        Write(out, "vendor", disk.vendor);
        Write(out, "model", disk.model);
        Write(out, "capacity", disk.capacity);
        Write(out, "blockSize", disk.blockSize);
        Write(out, "queueDepth", disk.queueDepth);
        Write(out, "ssd", disk.ssd);
        Write(out, "mounted", disk.mounted);
        Write(out, "usedShare", disk.usedShare);
        for (const std::string& tag : disk.tags) Write(out, "tags", tag);
        for (const PlainIssue& issue : disk.issues) {
            out += "<issues>";
            Write(out, "id", issue.id);
            Write(out, "severity", issue.severity);
            Write(out, "count", issue.count);
            Write(out, "text", issue.text);
            out += "</issues>";
        }
        out += "</disks>";
    }
    return out += "</object>";
}

/// Prevents the compiler from removing the code that computed the value.
template <class T>
void Use(const T& value) {
    // The empty assembly code claims to use the address and to touch memory, so the compiler must
    // have the value complete in memory at this point.
    asm volatile("" : : "g"(&value) : "memory");
}

bool CompareValues() {
    const PlainHost plain = MakePlainHost();
    const PlainHost samePlain = MakePlainHost();
    const Ref<Sample::StorageHost> host = MakeHost(plain);
    const Ref<Ardel::Any> sameHost(host->_Clone());
    const auto write = [&] { return Ardel::SerializeObjectToSoap(host.Get(), Sample::officialVersions[0]); };
    const std::string text = write();
    // Checks first that both sides do the same work, or the times would mean nothing: the texts
    // must be equal, and reading the text back must give an equal object.
    if (text != WriteByHand(plain) || !host->_IsEqual(Ardel::DeserializeSoapToObject(text).Get(), false)) {
        std::puts("The compared functions have different results");
        return false;
    }
    bool areFastEnough = Compare("copy a host object", {"", [&] { Use(Ref<Ardel::Any>(host->_Clone())); }},
                                 {"plain structures", [&] { Use(PlainHost(plain)); }}, 1.5);
    // Both sides compare equal data, so neither can stop early at a difference. Unlike &&, the
    // operator &= runs each comparison even if an earlier one failed.
    areFastEnough &= Compare("compare it with an equal copy", {"", [&] { Use(host->_IsEqual(sameHost.Get(), false)); }},
                             {"plain structures", [&] { Use(plain == samePlain); }}, 3);
    areFastEnough &= Compare("write it as XML", {"", [&] { Use(write()); }},
                             {"hand-written code", [&] { Use(WriteByHand(plain)); }}, 2);
    // The baseline builds only the parser's tree and no objects, so it does less work than the
    // framework has to.
    areFastEnough &= Compare("read it back", {"", [&] { Use(Ardel::DeserializeSoapToObject(text)); }},
                             {"only parse the XML",
                              [&] {
                                  pugi::xml_document document;
                                  Use(document.load_buffer(text.data(), text.size()));
                              }},
                             4);
    return areFastEnough;
}

// 8 clients with 250 calls each make the 2000 calls that the title of the comparison names, so the
// title must change with these numbers.
constexpr int kClients = 8;
constexpr int kCalls = 250;

// Sends one message and waits for the whole reply. The caller must give received the expected
// length, since the loop ends only there: with 300 bytes expected and 100 arrived, the next recv()
// asks for 200 at offset 100. A result of 0 means that the peer has closed the connection, and
// counts as an error too.
void Exchange(int descriptor, const std::string& sent, std::string& received) {
    if (::send(descriptor, sent.data(), sent.size(), 0) < 0) throw Welmo::Exception("send");
    for (std::size_t got = 0; got < received.size();) {
        const ssize_t count = ::recv(descriptor, received.data() + got, received.size() - got, 0);
        if (count <= 0) throw Welmo::Exception("recv");
        got += static_cast<std::size_t>(count);
    }
}

bool CompareCalls() {
    const Ref<Sample::PainterImpl> painter(new Sample::PainterImpl("painter"));
    // The process ID keeps benchmarks that run at the same time apart.
    const std::string path = "/tmp/framework_bench." + std::to_string(::getpid());
    Ardel::AdapterServer* const server = Ardel::GetAdapterServer();
    server->Register(painter.Get());
    server->Listen(path);
    const Ref<Ardel::SocketAdapter> adapter(new Ardel::SocketAdapter(path));
    const Ref<Sample::PainterStub> stub(new Sample::PainterStub(painter->_GetRef(), adapter.Get(), nullptr));

    // For comparison, these threads exchange messages of the same length over plain sockets, without processing them.
    const Ref<Ardel::Any> argument(new Ardel::Primitive<std::string>("a small text"));
    const std::string request =
        Ardel::WriteCall(*painter->_GetRef(), *painter->_GetType()->GetWsdlMethod("ReturnText"), {argument}, nullptr);
    const std::string response = Ardel::WriteResult(argument.Get());
    int sockets[kClients][2];
    std::vector<std::unique_ptr<Welmo::System::Thread>> responders;
    for (auto& pair : sockets) {
        if (::socketpair(AF_UNIX, SOCK_STREAM, 0, pair) != 0) throw Welmo::Exception("socketpair");
        // Each thread gets its own copy of the descriptor, because the loop variable moves on. The
        // request and response are captured by reference and must outlive the threads.
        responders.push_back(std::make_unique<Welmo::System::Thread>("responder", [&, descriptor = pair[1]] {
            std::string received(request.size(), ' ');
            // MSG_WAITALL waits for a full request, so each one gets exactly one response.
            while (::recv(descriptor, received.data(), received.size(), MSG_WAITALL) > 0) {
                // MSG_NOSIGNAL makes a send to a closed peer return an error instead of raising
                // SIGPIPE, which would end the process.
                if (::send(descriptor, response.data(), response.size(), MSG_NOSIGNAL) < 0) return;
            }
        }));
    }
    const bool isFastEnough = Compare("2000 small calls from 8 clients on a socket",
                                      {"",
                                       [&] {
                                           RunTogether(kClients, [&](int) {
                                               for (int i = 0; i < kCalls; i++) Use(stub->ReturnText("a small text"));
                                           });
                                       }},
                                      {"a plain socket",
                                       [&] {
                                           RunTogether(kClients, [&](int client) {
                                               std::string received(response.size(), ' ');
                                               for (int i = 0; i < kCalls; i++) {
                                                   Exchange(sockets[client][0], request, received);
                                               }
                                           });
                                       }},
                                      4);
    // Closing the client ends makes recv() return 0 in the responders, which ends their loops.
    // This must come before the thread objects are destroyed, and the responders' own descriptors
    // are closed last because the threads use them until then.
    for (const auto& pair : sockets) ::close(pair[0]);
    responders.clear();
    for (const auto& pair : sockets) ::close(pair[1]);
    server->Stop();
    return isFastEnough;
}

}  // namespace

int main() {
    Welmo::Service::InitApp(Welmo::Service::CreateScratchConfig().Get());
    const bool areValuesFastEnough = CompareValues();
    // CompareCalls() stands on the left of &&, so it runs even if the first benchmark failed. The
    // exit code is 0 only if both passed.
    return CompareCalls() && areValuesFastEnough ? 0 : 1;
}
