import { timingSafeEqual } from 'node:crypto';

export function bearerToken(authorization: string | undefined): string | undefined {
  return /^bearer\s+([\w.~+/=-]{1,512})\s*$/i.exec(authorization ?? '')?.[1];
}

/** Takes the same time wherever the two differ. How long a token is, is no secret. */
export function tokensEqual(given: unknown, expected: string | undefined): boolean {
  if (typeof given !== 'string' || given === '' || given.length !== expected?.length) return false;
  const [shown, known] = [Buffer.from(given), Buffer.from(expected)];
  return shown.length === known.length && timingSafeEqual(shown, known);
}
