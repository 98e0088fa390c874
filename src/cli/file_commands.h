#pragma once
// Commands that read and write files of other kinds than maps, or make a map. Each reads its own arguments from argv[2] on and
// returns the exit code: 0 done, 1 failed, 2 usage.

#include <string>

int listAssetsCommand(int argc, char** argv, const std::string& root);
int presetsCommand(int argc, char** argv, const std::string& root);
int importOsmCommand(int argc, char** argv, const std::string& root);
int importOpenDriveCommand(int argc, char** argv, const std::string& root);
int importHeightmapCommand(int argc, char** argv, const std::string& root);
int previewCommand(int argc, char** argv, const std::string& root);
int illustrationsCommand(int argc, char** argv, const std::string& root);
int iconCommand(int argc, char** argv, const std::string& root);
int icoCommand(int argc, char** argv, const std::string& root);
int signAtlasCommand(int argc, char** argv, const std::string& root);
