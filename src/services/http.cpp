#include "services/http.h"

#include <cstdlib>

#include "services/process.h"

namespace {

HttpResult request(const std::string& url, const std::string* json) {
    // The status follows the body, on a line of its own. Only web addresses: never file:// or the like.
    std::vector<std::string> arguments = {
        "curl", "--silent",       "--show-error", "--globoff",   "--proto",        "=http,https", "--max-time",
        "30",   "--max-filesize", "1000000",      "--write-out", "\n%{http_code}", "--url",       url};
    if (json) arguments.insert(arguments.end(), {"--header", "Content-Type: application/json", "--data-binary", "@-"});

    ProcessResult answer = runProcess(arguments, json ? *json : "");
    HttpResult result;
    const size_t statusAt = answer.output.rfind('\n');
    if (answer.code != 0 || statusAt == std::string::npos) {
        result.error = answer.errors.empty() ? "no answer" : answer.errors;
        return result;
    }
    result.status = std::atoi(answer.output.c_str() + statusAt + 1);
    result.body = answer.output.substr(0, statusAt);
    if (!result.ok()) result.error = "the server answered " + std::to_string(result.status);
    return result;
}

}  // namespace

HttpResult httpGet(const std::string& url) { return request(url, nullptr); }

HttpResult httpPostJson(const std::string& url, const std::string& json) { return request(url, &json); }
