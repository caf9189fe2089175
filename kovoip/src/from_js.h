#pragma once

/// The engine's records made from JavaScript values. JavaScript thread. None throws; a failure is told on standard
/// output and gives nothing.

#include <string>

#include <nan.h>

/// Empty for what is no text.
std::string convert_to_std_string(v8::Local<v8::Value> value);
