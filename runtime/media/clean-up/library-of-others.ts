/**
 * Of the person's other PCs, what was added to the library there. Key: the PC. Value: the files. Their bytes are here too, and
 * come into the library of this PC when that one is removed.
 */
export const libraryOfOthers = 'files.library';
