const int8Scale = 127;

/** A zero vector stays zero. */
export function normalizeVector(vector: Float32Array): Float32Array<ArrayBuffer> {
  const length = Math.sqrt(vector.reduce((sum, value) => sum + value * value, 0));
  return vector.map((value) => (length > 0 ? value / length : 0));
}

export function quantizeInt8(vector: Float32Array): Int8Array {
  return new Int8Array(vector.map((value) => Math.max(-int8Scale, Math.min(int8Scale, Math.round(value * int8Scale)))));
}

/** Close to the cosine of the two. Every search runs this over all its candidates, hence the four sums side by side. */
export function int8Score(query: Float32Array, stored: Int8Array): number {
  const { length } = query;
  if (length !== stored.length) return 0;
  let a = 0;
  let b = 0;
  let c = 0;
  let d = 0;
  let at = 0;
  for (; at + 3 < length; at += 4) {
    a += (query[at] ?? 0) * (stored[at] ?? 0);
    b += (query[at + 1] ?? 0) * (stored[at + 1] ?? 0);
    c += (query[at + 2] ?? 0) * (stored[at + 2] ?? 0);
    d += (query[at + 3] ?? 0) * (stored[at + 3] ?? 0);
  }
  for (; at < length; at++) a += (query[at] ?? 0) * (stored[at] ?? 0);
  return (a + b + c + d) / int8Scale;
}
