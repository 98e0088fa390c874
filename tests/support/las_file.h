#pragma once
// LAS point clouds, right or wrong.

#include <cstdint>
#include <cstring>
#include <string>

struct LasFile {
    explicit LasFile(int format = 1, size_t recordLength = 34, int minor = 2)
        : header(minor >= 4 ? 375 : 227, '\0'), recordLength(recordLength) {
        header.replace(0, 4, "LASF");
        header[25] = char(minor);
        put(94, uint16_t(header.size()));
        header[104] = char(format);
        put(105, uint16_t(recordLength));
        for (int axis = 0; axis < 3; ++axis) put(131 + 8 * axis, 0.01);  // m
    }

    template <class T>
    void put(size_t at, T value) {
        std::memcpy(&header[at], &value, sizeof(T));
    }

    // In centimetres; `rest` follows the three numbers.
    void point(int32_t x, int32_t y, int32_t z, const std::string& rest = "") {
        const int32_t place[] = {x, y, z};
        std::string record(reinterpret_cast<const char*>(place), sizeof place);
        record += rest;
        record.resize(recordLength);
        points += record;
        ++count;
    }

    void projection(uint16_t id, const std::string& data) {
        std::string record(54, '\0');
        record.replace(2, 15, "LASF_Projection");
        const uint16_t numbers[] = {id, uint16_t(data.size())};
        std::memcpy(&record[18], numbers, sizeof numbers);
        records += record + data;
        ++recordCount;
    }

    std::string text() {
        put(96, uint32_t(header.size() + records.size()));
        put(100, recordCount);
        if (!announced) put(107, count);
        return header + records + points;
    }

    std::string header, records, points;
    size_t recordLength;
    uint32_t count = 0, recordCount = 0;
    bool announced = false;  // the header's number of points was set by hand
};
