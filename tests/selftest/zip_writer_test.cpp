#include "selftest/zip_writer.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "services/files.h"

namespace {

struct Zip : testing::Test {
    std::string path = std::filesystem::temp_directory_path().string() + "/korvantis_zip_test.zip";
    std::string written;

    void write(const ZipWriter& zip) {
        std::string error;
        ASSERT_TRUE(zip.write(path, &error)) << error;
        ASSERT_TRUE(readFile(path, written));
        std::filesystem::remove(path);
    }
};

}  // namespace

TEST_F(Zip, OneMemberLooksAsTheFormatSays) {
    ZipWriter zip;
    zip.add("a.txt", "abc");
    write(zip);
    EXPECT_EQ(111u, written.size());
    EXPECT_EQ("\xC2\x41\x24\x35", written.substr(14, 4)) << "the checksum";
    EXPECT_EQ("abc", written.substr(35, 3));
    EXPECT_EQ("PK\1\2", written.substr(38, 4));
    EXPECT_EQ(std::string("PK\5\6\0\0\0\0\1\0\1\0\x33\0\0\0\x26\0\0\0\0\0", 22), written.substr(89));
}

TEST_F(Zip, SaysWhereItCannotWrite) {
    std::string error;
    EXPECT_FALSE(ZipWriter().write("/dev/null/folder/a.zip", &error));
    EXPECT_TRUE(error.starts_with("cannot write /dev/null/folder/a.zip")) << error;
}
