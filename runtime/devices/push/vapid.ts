import { createPrivateKey, sign } from 'node:crypto';
import { fromBase64Url, toBase64Url } from '../../../machine/encodings.ts';

const lifetimeSeconds = 12 * 3600;

/** The P-256 keys by which push services know a sender, as base64url of the bare bytes. */
export interface VapidPair {
  pub: string;
  priv: string;
}

/** The `Authorization` of a push to this endpoint (RFC 8292). `contact` is where a push service finds the sender. */
export function vapidAuthorization(
  endpoint: string,
  { pub, priv }: VapidPair,
  { now, contact }: { now: number; contact: string },
): string {
  const point = fromBase64Url(pub);
  const [x, y] = [point.subarray(1, 33), point.subarray(33)].map(toBase64Url);
  const key = createPrivateKey({ key: { kty: 'EC', crv: 'P-256', x, y, d: priv }, format: 'jwk' });
  const claims = { aud: new URL(endpoint).origin, exp: Math.floor(now / 1000) + lifetimeSeconds, sub: contact };
  const text = [{ typ: 'JWT', alg: 'ES256' }, claims].map((part) => toBase64Url(Buffer.from(JSON.stringify(part))));
  const signature = sign('sha256', Buffer.from(text.join('.')), { key, dsaEncoding: 'ieee-p1363' });
  return `vapid t=${[...text, toBase64Url(signature)].join('.')}, k=${pub}`;
}
