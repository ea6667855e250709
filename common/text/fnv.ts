/** The 32-bit FNV-1a hash of a text's UTF-16 units: the same on every device, and no secret. */
export function fnvHash(text: string): number {
  let hash = 2166136261;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619) >>> 0;
  return hash;
}

export function fnvKey(text: string): string {
  return fnvHash(text).toString(36);
}
