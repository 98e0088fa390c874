#pragma once
// A web server on this machine that notes what it is asked and has one answer.

#include <mutex>
#include <string>
#include <thread>
#include <vector>

class HttpServer {
public:
    struct Request {
        std::string line;  // "GET /path"
        std::string body;
    };

    // Every other request than `line` is answered with 404.
    explicit HttpServer(std::string line = "", std::string answer = "");
    ~HttpServer();

    std::string address() const { return "http://127.0.0.1:" + std::to_string(port_); }
    std::vector<Request> requests();

private:
    void serve();
    void talk(int client);

    std::string line_, answer_;
    int socket_ = -1;
    int port_ = 0;
    std::mutex mutex_;
    std::vector<Request> requests_;
    std::thread thread_;
};
