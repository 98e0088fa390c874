#include "support/http_server.h"

#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstdlib>

HttpServer::HttpServer(std::string line, std::string answer) : line_(std::move(line)), answer_(std::move(answer)) {
    socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof address;
    bind(socket_, reinterpret_cast<sockaddr*>(&address), size);
    listen(socket_, 16);
    getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
    port_ = ntohs(address.sin_port);
    thread_ = std::thread([this] { serve(); });
}

HttpServer::~HttpServer() {
    shutdown(socket_, SHUT_RDWR);  // ends `accept`
    thread_.join();
    close(socket_);
}

std::vector<HttpServer::Request> HttpServer::requests() {
    const std::lock_guard lock(mutex_);
    return requests_;
}

void HttpServer::serve() {
    for (int client; (client = accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0; close(client)) talk(client);
}

void HttpServer::talk(int client) {
    std::string text;
    size_t bodyAt = std::string::npos, length = 0;
    char buffer[4096];
    while (bodyAt == std::string::npos || text.size() < bodyAt + length) {
        const ssize_t n = read(client, buffer, sizeof buffer);
        if (n <= 0) return;
        text.append(buffer, n);
        const size_t end = text.find("\r\n\r\n");
        if (bodyAt != std::string::npos || end == std::string::npos) continue;
        bodyAt = end + 4;
        const size_t lengthAt = text.find("Content-Length: ");
        if (lengthAt < end) length = std::strtoul(text.c_str() + lengthAt + 16, nullptr, 10);
    }
    const std::string line = text.substr(0, text.find(" HTTP/"));
    {
        const std::lock_guard lock(mutex_);
        requests_.push_back({line, text.substr(bodyAt)});
    }
    const bool known = line == line_;
    const std::string body = known ? answer_ : "";
    const std::string reply = std::string("HTTP/1.1 ") + (known ? "200 OK" : "404 Not Found") +
                              "\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" + body;
    send(client, reply.data(), reply.size(), MSG_NOSIGNAL);
}
