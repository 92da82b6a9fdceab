/*
 * Draws a random UUID with libuuid and returns it as lower-case text.
 */
#include "Platform/UniqueIdentifier.h"

#include <uuid/uuid.h>

std::string Platform::uniqueIdentifier() {
    uuid_t identifier;
    uuid_generate_random(identifier);
    char text[UUID_STR_LEN];
    uuid_unparse_lower(identifier, text);
    return text;
}
