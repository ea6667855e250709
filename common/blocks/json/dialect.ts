export class LenientJsonError extends Error {
  override readonly name = 'LenientJsonError';

  constructor(
    message: string,
    /** Where reading failed, in UTF-16 units. */
    readonly at: number,
  ) {
    super(message);
  }
}

/** Each character that opens a string, with those that close it. */
export const closingQuotes: ReadonlyMap<string, string> = new Map([
  ['"', '"'],
  ["'", "'"],
  ['`', '`'],
  ['“', '”″"'],
  ['„', '“”"'],
  ['”', '”″"'],
  ['″', '″"'],
]);

/** Values at the top have depth 0. */
export const maxDepth = 64;

/** Keys that reach an object's prototype; no block holds them. */
export const unsafeKeys: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);
