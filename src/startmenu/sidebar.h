#pragma once
// The column beside every page of the start screen: the way to its pages, back to the editor, and out.

bool isNarrow();       // too little room for the column's words beside a page
float sidebarWidth();  // pixels
