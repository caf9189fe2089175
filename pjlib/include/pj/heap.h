#pragma once

/// Gives the system back what the heap keeps for later. Takes some milliseconds: for when much was freed at once.
void pj_heap_trim();
