import { isPlainObject } from '../json.ts';

export type Masker = (text: string) => string;

const maxDepth = 64;

/** The value itself, or nothing where masking would change it: half of a signed text is worth nothing. */
export function withoutSecrets<T>(value: T, mask: Masker): T | undefined {
  return JSON.stringify(maskStrings(value, mask)) === JSON.stringify(value) ? value : undefined;
}

/** A copy with every string masked. What lies in a cycle or absurdly deep is left out, so that nothing passes unmasked. */
export function maskStrings<T>(value: T, mask: Masker): T {
  const above = new Set<unknown>();
  const walk = (inner: unknown): unknown => {
    if (typeof inner === 'string') return inner && mask(inner);
    if (!Array.isArray(inner) && !isPlainObject(inner)) return inner;
    if (above.has(inner) || above.size >= maxDepth) return null;
    above.add(inner);
    const copy = Array.isArray(inner)
      ? inner.map(walk)
      : Object.fromEntries(Object.entries(inner).map(([key, member]) => [key, walk(member)]));
    above.delete(inner);
    return copy;
  };
  return walk(value) as T;
}
