#pragma once
#include "libs/platform/http.h"

// What the program calls in the module sorvek-http.so, found by its name. The result comes through an argument: a
// function with C linkage can't return it.
extern "C" void sorvek_http_request(sorvek::HttpRequest const&, sorvek::HttpReceiver const&, std::stop_token const&,
    std::expected<sorvek::HttpAnswer, sorvek::HttpError>& result);
