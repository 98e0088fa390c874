#pragma once
// Commands that read and write files of other kinds than maps, or make a map. Each reads its own arguments from argv[2] on and
// returns the exit code: 0 done, 1 failed, 2 usage.

#include <string>

int listAssetsMode(int argc, char** argv, const std::string& root);
int presetsMode(int argc, char** argv, const std::string& root);
int importOsmMode(int argc, char** argv, const std::string& root);
int importOpenDriveMode(int argc, char** argv, const std::string& root);
int importHeightmapMode(int argc, char** argv, const std::string& root);
int previewMode(int argc, char** argv, const std::string& root);
int illustrationsMode(int argc, char** argv, const std::string& root);
int iconMode(int argc, char** argv, const std::string& root);
int icoMode(int argc, char** argv, const std::string& root);
int signAtlasMode(int argc, char** argv, const std::string& root);
