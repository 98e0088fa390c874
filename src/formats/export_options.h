#pragma once

// What people choose about an exported file, on the command line and in the window. A new choice has its places in this order:
//   a field here
//   formats/exports.cpp                      hands it to the writer of the format; what scenes leave out, to `buildScene`
//                                            (scenes/scene_builder.cpp)
//   cli/cli.cpp                              the help of --export names it, or the command calls it unknown
//   cli/export_command.cpp                   `chosenOptions` reads it
//   editor/panels/windows/export_dialog.cpp  its checkbox or list. Which formats show it stands in `exportFormats`
//                                            (editor/export_job.cpp)
struct ExportOptions {
    // 3-D scenes
    bool terrain = true;
    bool water = true;
    bool markings = true;   // and decals
    bool furniture = true;  // lights, trees, signs and barriers beside the roads
    bool props = true;
    bool semantics = true;  // a file of its own beside the scene

    int odrMinor = 6;  // OpenDRIVE 1.x, also beside a scenario
    int oscMinor = 2;  // OpenSCENARIO 1.x
};
