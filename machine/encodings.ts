import { createHash } from 'node:crypto';

export function sha256Hex(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

export function toBase64Url(bytes: Uint8Array): string {
  return Buffer.from(bytes).toString('base64url');
}

/** Strict, where Node's own decoder would skip what it cannot read. */
export function fromBase64Url(text: string): Uint8Array {
  const symbols = /^([\w-]*)=*$/.exec(text)?.[1];
  if (symbols === undefined) throw new Error('Not base64url.');
  if (symbols.length % 4 === 1) throw new Error('Not base64.');
  return Buffer.from(symbols, 'base64url');
}
