export interface ModelFamily {
  family: string;
  version: number[];
}

const sizeToken = /^[a-z]?\d+(?:x\d+)?[bkmt]$/;

/** A model's name without its vendor's path, in lower case. */
export function modelKey(model: string): string {
  return model.slice(model.lastIndexOf('/') + 1).toLowerCase();
}

/** "claude-sonnet-4-5-20250929" is version 4.5 of "claude-sonnet". Sizes belong to the family; dates to neither. */
export function modelFamily(model: string): ModelFamily {
  const pieces = modelKey(model).split(/[^a-z0-9]+/);
  const parts = pieces.flatMap((piece) => (sizeToken.test(piece) ? [piece] : (piece.match(/[a-z]+|\d+/g) ?? [])));
  const words: string[] = [];
  const version: number[] = [];
  let inDate = false;
  for (const part of parts) {
    const isWord = /[a-z]/.test(part);
    inDate = !isWord && (inDate || part.length >= 4);
    if (isWord) words.push(part);
    else if (!inDate) version.push(Number(part));
  }
  return { family: words.join('-'), version };
}

/** Above 0 when `a` is the newer one. A missing number counts as 0, so 4.5 is newer than 4, and 4.0 is 4. */
export function compareModelVersions(a: readonly number[], b: readonly number[]): number {
  for (let place = 0; place < Math.max(a.length, b.length); place++) {
    const difference = (a[place] ?? 0) - (b[place] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}
