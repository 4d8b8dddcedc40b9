#include "provider/managed_objects/directory_dump.h"

#include <algorithm>
#include <boost/iostreams/device/back_inserter.hpp>
#include <boost/iostreams/filter/gzip.hpp>
#include <boost/iostreams/filtering_stream.hpp>
#include <charconv>
#include <cstring>

#include "platform/directory/payload_text.h"
#include "platform/directory/quilm.h"
#include "platform/runtime/log.h"
#include "platform/runtime/string_util.h"
#include "provider/directory/entries.h"
#include "provider/directory/quilm_util.h"
#include "provider/util/kernel_status.h"
#include "provider/util/main_log.h"

namespace Hostsvc {

namespace {

class DirectoryDump {
public:
    DirectoryDump(const DumpRequest& request, uint32_t memoryMax) : _request(request), _memoryMax(memoryMax) {}

    std::string Make() {
        _text = R"({"result":[)";
        for (const QuilmQuery& query : _request.queries) Walk(query);
        _text += R"(], "entriesReturned": )" + std::to_string(_returned) + R"(, "entriesLeft": )" +
                 std::to_string(_left) + R"(, "totalCount": )" + std::to_string(_total) + "}";
        return std::move(_text);
    }

private:
    /// The number of bytes that are reserved for the end of the JSON text, which contains the counts.
    static constexpr size_t kReserve = 81;

    /// Returns true if the next entry must be added to the text, and false if it is only counted.
    bool IsWanted() const {
        return _total >= _request.offset && !_isFull && (_request.limit < 0 || _returned < _request.limit);
    }

    void Walk(const QuilmQuery& query) {
        const PexaQuilmUtil::QuilmUtil directory;
        EntryWalk entries(query);
        while (entries.Next()) {
            if (IsWanted() && Add(*entries)) {
                ++_returned;
            } else if (_total >= _request.offset) {
                ++_left;
            }
            ++_total;
        }
        const KELM_ReturnStatus status = entries.GetStatus();
        if (status == KELM_OK || status == KELM_SHUTTING_DOWN) return;
        MainLog().Log(Welmo::LEVEL_ERROR, "Failed to query quilm for type %1: %2", query.type,
                      KelmStatusToString(status));
    }

    /// Adds an entry to the text. If the text would become too long, leaves it unchanged, returns false, and sets
    /// _isFull so that no later entry is added.
    bool Add(const QUILMEntryHeader& entry) {
        const size_t before = _text.size();
        if (_returned > 0) _text += ',';
        AddUuid(R"({"uuid":")", entry.uuid);
        AddUuid(R"(","owner":")", entry.owner);
        _text += R"(","health":")";
        _text += entry.IsHealthy() ? "Healthy" : "Unhealthy";
        AddNumber(R"(","revision":")", entry.revision);
        _text += R"(","type":")";
        _text += QuilmEntryTypeToString(entry.Type());
        AddNumber(R"(","flag":")", entry.flags);
        AddNumber(R"(","minHostVersion":")", entry.MinimumHostVersion());
        _text += R"(","md5sum":")";
        for (const uint8_t byte : entry.md5sum) AddByte(byte);
        AddNumber(R"(","valueLen":")", entry.payloadLength);
        _text += R"(","content":)";
        AddContent(Convert(entry));
        _text += '}';
        if (_text.size() + kReserve <= _memoryMax) return true;
        MainLog().Log(Welmo::LEVEL_ERROR,
                      "Current entry is %1 bytes and query is too big, it is %2 bytes and exceeds %3 bytes limit, skip "
                      "remaining entries",
                      _text.size() - before, before, _memoryMax);
        _text.resize(before);
        _isFull = true;
        return false;
    }

    void AddByte(uint8_t byte) {
        constexpr const char* kDigits = "0123456789abcdef";
        _text += kDigits[byte >> 4];
        _text += kDigits[byte & 15];
    }
    void AddUuid(const char* name, const PEXAUUID& uuid) { (_text += name) += PexaUuidToText(uuid); }
    void AddNumber(const char* name, uint64_t number) {
        char digits[20];
        (_text += name).append(digits, std::to_chars(digits, digits + sizeof digits, number).ptr);
    }

    /// Adds an entry's content: a JSON object unchanged, and anything else as a JSON string.
    void AddContent(std::string_view content) {
        if (content.starts_with('{') && content.ends_with('}')) {
            _text += content;
            return;
        }
        _text += '"';
        for (const char c : content) {
            if (c == '"' || c == '\\') _text += '\\';
            _text += c;
        }
        _text += '"';
    }

    /// Converts an entry's payload to text, which is valid until the next call. Returns an empty text if the payload is
    /// invalid.
    std::string_view Convert(const QUILMEntryHeader& entry) {
        if (entry.payloadLength == 0) return {};
        for (size_t capacity = 4 * size_t{entry.payloadLength};; capacity *= 2) {
            _content.assign(capacity, '\0');
            auto size = static_cast<uint32_t>(capacity);
            const KELM_ReturnStatus status =
                PexaExprConv_BinToText(entry.Payload(), entry.payloadLength, 1, _content.data(), &size,
                                       QuilmPayloadSchemaTable, QuilmPayloadRecordName(entry), 1);
            // The size may include a final zero byte.
            if (status == KELM_OK) return {_content.data(), strnlen(_content.data(), std::min<size_t>(size, capacity))};
            if (status != KELM_BUFFER_TOO_SMALL) {
                MainLog().Log(Welmo::LEVEL_ERROR, "%1: Error encountered while converting entry",
                              KelmStatusToString(status));
                return {};
            }
        }
    }

    const DumpRequest& _request;
    const uint32_t _memoryMax;
    std::string _text;
    std::string _content;
    int _total = 0;
    int _returned = 0;
    int _left = 0;
    bool _isFull = false;
};

}  // namespace

std::string DumpDirectory(const DumpRequest& request, uint32_t memoryMax) {
    return DirectoryDump(request, memoryMax).Make();
}

std::string GzipBase64Encode(const std::string& text) {
    std::string archive;
    {
        boost::iostreams::filtering_ostream stream;
        stream.push(boost::iostreams::gzip_compressor(boost::iostreams::gzip_params(9)));
        stream.push(boost::iostreams::back_inserter(archive));
        stream.write(text.data(), static_cast<std::streamsize>(text.size()));
    }
    return Welmo::StringUtil::Base64Encode(archive);
}

}  // namespace Hostsvc
