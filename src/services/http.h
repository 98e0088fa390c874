#pragma once
// Requests to the online service, through curl. They block: call them on a background thread.

#include <string>

struct HttpResult {
    int status = 0;  // 0 = no answer
    std::string body;
    std::string error;

    bool ok() const { return status >= 200 && status < 300; }
};

HttpResult httpGet(const std::string& url);
HttpResult httpPostJson(const std::string& url, const std::string& json);
