#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/directory/kernel_status_codes.h"

// Storage policies as text, (("stripeWidth" i2) ("locality" "None")), and as the attribute list
// PexaConfigurationPolicy. i: 32 bits, l: 64, l+: 64 with a sign. Texts and uuids stand in quotes, with a backslash
// before each quote and backslash in them; pairs and lists in brackets.

/// `length` comes in as the room in `policy` and goes out as what the policy takes, also with KELM_BUFFER_TOO_SMALL.
/// KELM_BAD_PARAM: the text is none, or has an attribute that no policy has.
KELM_ReturnStatus PEXA_GAVROToPexaPolicy(const char* text, void* policy, uint32_t* length);

/// The caller frees the text with std::free. Attributes that texts can't have are left out.
KELM_ReturnStatus PEXA_PexaExpressionToGavro(const void* policy, uint32_t length, char** text);

/// Throws Welmo::Exception, whose message says which attribute or character is wrong.
std::vector<uint8_t> PolicyFromText(std::string_view text);
