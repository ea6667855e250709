/** What models take of a picture: the longest side, and the bytes. */
export const modelPicture = { maxPx: 1568, maxBytes: 3_750_000 };
