// One frame can hold millions of tiny values. To parse them, and then to go through them, would stop the runtime for
// seconds, so they are counted first: that takes milliseconds for the largest frame.

/** Plenty for a message that a person or a tool causes. */
export const fewValues = 125_000;
/** For the PCs of those who lead the company, whose lists may be long. */
export const manyValues = 1_000_000;
/** No value takes fewer bytes with what parts it from the next. */
const minValueBytes = 2;

const [quote, comma, bracket, backslash, brace] = [0x22, 0x2c, 0x5b, 0x5c, 0x7b];

/** Whether a JSON text holds more values than that. */
export function hasMoreValues(json: Uint8Array, most: () => number): boolean {
  if (json.length < fewValues * minValueBytes) return false;
  const limit = most();
  let count = 0;
  let isText = false;
  for (let at = 0; at < json.length && count <= limit; at++) {
    const byte = json[at];
    if (byte === quote) isText = !isText;
    else if (isText) at += byte === backslash ? 1 : 0;
    else if (byte === comma || byte === bracket || byte === brace) count++;
  }
  return count > limit;
}
