export type JsonObject = Record<string, unknown>;

/** Any object that is not a list. */
export function isPlainObject(value: unknown): value is JsonObject {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

export function tryParseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/** For requests to models: a service refuses one in which any text holds half a surrogate pair. */
export function wellFormedJson(value: unknown): string {
  const json = JSON.stringify(value);
  // A whole pair stands for itself; only a lone half is escaped. A pattern would take as long as the JSON.
  return json.includes('\\ud')
    ? json.replace(/\\(?:ud[89a-f]..|.)/g, (found) => (found.length > 2 ? '\ufffd' : found))
    : json;
}

/** Null counts as not given. */
export function isGiven(value: unknown): boolean {
  return value !== undefined && value !== null;
}

/** Empty for anything that is no text. */
export function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

/** The value itself has depth 0. Looks no further than `depth`, so it is safe on any input. */
export function isDeeperThan(value: unknown, depth: number): boolean {
  if (typeof value !== 'object' || value === null) return false;
  return Object.values(value).some((inner) => depth === 0 || isDeeperThan(inner, depth - 1));
}

/** For keys that come from outside: "toString" must not find what every object inherits. */
export function ownValue(object: JsonObject, key: string): unknown {
  return Object.hasOwn(object, key) ? object[key] : undefined;
}

// Readers for a peer's JSON, where a field of the wrong kind counts as absent.

export function asObject(value: unknown): JsonObject {
  return isPlainObject(value) ? value : {};
}

export function asObjects(value: unknown): JsonObject[] {
  return Array.isArray(value) ? value.filter(isPlainObject) : [];
}

export function asText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export function asNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}
