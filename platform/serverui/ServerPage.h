#pragma once

#include <map>
#include <string>
#include <vector>

#include "platform/values/Bytes.h"
#include "platform/values/Result.h"

// A page that a server has written:
//
//     <page>
//       <title>Terms</title>
//       <paragraph>...</paragraph>
//       <element name="agree" label="Agree"><clientInfo agreeUrl="agreeToTerms"/></element>
//     </page>
struct ServerPage {
    // The last three are what a screen can hold.
    static constexpr std::size_t sizeMax = 1 << 20, paragraphsMax = 2000, textSizeMax = 60'000, elementsMax = 4;

    // A button. Its client information is for the program that handles it.
    struct Element {
        std::string name, label;
        std::map<std::string, std::string> clientInfo;
    };

    // Safe for a stranger's bytes. A document type, and with it every entity and reference to another file, is refused.
    // Unknown tags give their text to the title or paragraph around them; runs of white space become one blank.
    static Result<ServerPage> parse(ByteView xml);

    std::string title;
    std::vector<std::string> paragraphs;
    std::vector<Element> elements;
};
