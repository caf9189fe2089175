#include "from_js.h"

#include <iostream>

std::string convert_to_std_string(v8::Local<v8::Value> value)
{
    if (!value->IsString()) {
        std::cout << "convert_to_std_string invalid object\n";
        return {};
    }
    const Nan::Utf8String text(value);
    return {*text, static_cast<size_t>(text.length())};
}
