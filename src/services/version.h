#pragma once

inline constexpr char kProgramName[] = "Korvantis";
inline constexpr char kVersion[] = "0.9.0";
inline constexpr char kReleaseDate[] = "2026-10-30";
