#pragma once
// Road pieces: some roads of a map with their nodes and everything that stands on them, as a small map of their own. Copy
// and paste carry them within a map, to another map and to another running program.

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "model/network.h"

// Everything in the piece refers only to what came along.
Network extractRoads(const Network& source, const std::vector<uint32_t>& roadIds);

glm::vec3 pieceCentre(const Network& piece);

// Adds the piece, moved by `offset`, under new ids; returns those of its roads. `idMap` takes old to new for nodes and roads.
// What comes from a country with other units or another driving side follows those of `target`.
std::vector<uint32_t> insertPiece(Network& target, const Network& piece, const glm::vec3& offset,
                                  std::map<uint32_t, uint32_t>* idMap = nullptr);

std::string pieceToClipboard(const Network& piece);
bool clipboardIsPiece(const char* text);  // a quick look at the first line; null is an empty clipboard
bool pieceFromClipboard(const std::string& text, Network& piece);
