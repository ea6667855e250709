import { createHash, timingSafeEqual } from 'node:crypto';

export function bearerToken(authorization: string | undefined): string | undefined {
  return /^bearer\s+([\w.~+/=-]{1,512})\s*$/i.exec(authorization ?? '')?.[1];
}

/** Takes the same time wherever the two differ. */
export function tokensEqual(given: unknown, expected: string | undefined): boolean {
  if (typeof given !== 'string' || given === '' || !expected) return false;
  return timingSafeEqual(digest(given), digest(expected));
}

function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest();
}
