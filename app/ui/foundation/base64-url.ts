import { attempt } from '../../../common/attempt.ts';
import { asText } from '../../../common/json.ts';

export function toBase64Url(bytes: Uint8Array): string {
  const text = btoa(String.fromCharCode(...bytes));
  return text.replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');
}

/** Empty for what is none. */
export function fromBase64Url(text: unknown): Uint8Array {
  const binary = attempt(() => atob(asText(text).replaceAll('-', '+').replaceAll('_', '/'))) ?? '';
  return Uint8Array.from(binary, (char) => char.charCodeAt(0));
}
