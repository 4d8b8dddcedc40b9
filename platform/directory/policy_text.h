#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/directory/kernel_status_codes.h"

// Converts storage policies between text and the attribute list PexaConfigurationPolicy. An example of the text is
// (("stripeWidth" i2) ("locality" "None")).
//
// Numbers have a prefix: i for 32 bits, l for 64 bits, and l+ for 64 bits with a sign. Texts and uuids are in quotation
// marks. Inside them, quotation marks and backslashes are escaped with a backslash. Pairs and lists are in parentheses.

extern "C" {

/// Converts a text to a policy. On entry, `length` is the size of the buffer `policy`. On success, it is the length of
/// the policy. Returns KELM_BUFFER_TOO_SMALL if the buffer is too small, and KELM_BAD_PARAM if the text is malformed or
/// has an unknown attribute.
KELM_ReturnStatus PEXA_GAVROToPexaPolicy(const char* text, void* policy, uint32_t* length);

/// Converts a policy to text. The caller must free the text with std::free. Omits attributes that the text format
/// doesn't have.
KELM_ReturnStatus PEXA_PexaExpressionToGavro(const void* policy, uint32_t length, char** text);

}  // extern "C"

/// Converts a text to a policy. Throws Welmo::Exception if the text is malformed or has an unknown attribute. The
/// message names the attribute, or the position of the wrong character.
std::vector<uint8_t> PolicyFromText(std::string_view text);
