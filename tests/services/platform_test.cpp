#include "services/platform.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>

#include "services/app_context.h"
#include "services/files.h"
#include "services/process.h"

namespace fs = std::filesystem;

namespace {

std::string home() { return std::getenv("KORVANTIS_HOME"); }

// Sets a variable for the length of a test.
struct Variable {
    std::string name;
    std::string old;
    bool had;

    Variable(const char* name, const std::string& value) : name(name), had(std::getenv(name)) {
        if (had) old = std::getenv(name);
        setenv(name, value.c_str(), 1);
    }
    ~Variable() { had ? setenv(name.c_str(), old.c_str(), 1) : unsetenv(name.c_str()); }
};

// Stands in for the dialog program: notes its arguments and answers with `answer`.
void installDialogProgram(const std::string& folder, const std::string& answer) {
    fs::create_directories(folder);
    replaceFile(folder + "/zenity", "#!/bin/sh\nprintf '%s\\n' \"$@\" > \"$0.arguments\"\necho \"" + answer + "\"\n");
    fs::permissions(folder + "/zenity", fs::perms::owner_all);
}

}  // namespace

TEST(Process, ArgumentsAndInputArriveUnread) {
    const std::string awkward = "it's $HOME `x` \"y\"\nnext; ";
    EXPECT_EQ(awkward, runProcess({"printf", "%s", awkward}).output);

    const std::string large(3 << 20, 'x');
    const ProcessResult copied = runProcess({"cat"}, large);
    EXPECT_EQ(0, copied.code);
    EXPECT_EQ(large, copied.output);
}

TEST(Process, FailuresShow) {
    EXPECT_EQ(-1, runProcess({"no-such-program-here"}).code);
    EXPECT_EQ(3, runProcess({"sh", "-c", "exit 3"}).code);
    EXPECT_EQ(0, runProcess({"true"}, std::string(1 << 20, 'x')).code);  // does not read its input
}

TEST(Platform, ASavedFileEndsInTheWholeExtension) {
    const Variable path("PATH", home() + "/bin:" + std::getenv("PATH")), display("DISPLAY", ":7");
    const struct {
        const char *typed, *extension, *path;
    } cases[] = {
        {"/tmp/My town", ".json", "/tmp/My town.json"},
        {"/tmp/town.json", ".json", "/tmp/town.json"},
        {"/tmp/town.json", ".semantics.json", "/tmp/town.json.semantics.json"},
        {"/tmp/town.cr.xml", ".cr.xml", "/tmp/town.cr.xml"},
        {"", ".json", ""},
    };
    for (const auto& c : cases) {
        installDialogProgram(home() + "/bin", c.typed);
        EXPECT_TRUE(nativeDialogsAvailable());
        EXPECT_EQ(c.path, saveFileDialog("Export \"$(touch x)\" to", "/tmp", "town", c.extension));
        std::string arguments;
        readFile(home() + "/bin/zenity.arguments", arguments);
        EXPECT_NE(std::string::npos, arguments.find("--title=Export \"$(touch x)\" to\n"));
    }
    const Variable off("KORVANTIS_NO_DIALOGS", "1");
    EXPECT_FALSE(nativeDialogsAvailable());
}

TEST(Platform, TrashKeepsWhatHasTheSameName) {
    const std::string folder = home() + "/Müll & co", trash = home() + "/Trash/", town = folder + "/town.json";
    fs::create_directories(folder);
    std::string error, text;
    for (const char* content : {"first", "second"}) {
        replaceFile(town, content);
        EXPECT_TRUE(moveToTrash(town, error)) << error;
        EXPECT_FALSE(fs::exists(town));
    }
    EXPECT_TRUE(readFile(trash + "files/town.json", text) && text == "first");
    EXPECT_TRUE(readFile(trash + "files/town 2.json", text) && text == "second");
    EXPECT_TRUE(readFile(trash + "info/town 2.json.trashinfo", text));
    EXPECT_NE(std::string::npos, text.find("/M%C3%BCll%20&%20co/town.json\nDeletionDate="));

    EXPECT_FALSE(moveToTrash(town, error));
    EXPECT_EQ("not found", error);
    EXPECT_TRUE(moveToTrash(folder + "/", error)) << error;
    EXPECT_TRUE(fs::is_directory(trash + "files/Müll & co"));
}

TEST(AppPaths, FollowTheDesktopsFolders) {
    const std::string user = home() + "/ann";
    const Variable homeFolder("HOME", user), config("XDG_CONFIG_HOME", user + "/conf"), data("XDG_DATA_HOME", user + "/data");
    fs::create_directories(user + "/conf");
    replaceFile(user + "/conf/user-dirs.dirs", "XDG_DESKTOP_DIR=\"$HOME/Desk\"\nXDG_DOCUMENTS_DIR=\"$HOME/Dokumente\"\n");
    const std::string moved = home();
    unsetenv("KORVANTIS_HOME");
    const AppPaths paths = AppPaths::detect("/opt/korvantis");
    setenv("KORVANTIS_HOME", moved.c_str(), 1);
    EXPECT_EQ(user + "/Dokumente/Korvantis/Maps", paths.maps);
    EXPECT_EQ(user + "/data/korvantis", paths.support);
    EXPECT_TRUE(fs::is_directory(paths.projects) && fs::is_directory(paths.autosave));
}
