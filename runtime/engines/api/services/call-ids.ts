import { sha256Hex } from '../../../../machine/encodings.ts';

/** A call's id as every service takes it. Ids differ from one to the next, and a chat may change its service. */
export function plainCallId(id: string): string {
  return /^[\w-]{1,40}$/.test(id) ? id : `call_${digest(id, 20)}`;
}

export function nineSigns(id: string): string {
  return /^[a-z\d]{9}$/i.test(id) ? id : digest(id, 9);
}

/** The same at each request, or the provider's cache would miss. */
function digest(id: string, length: number): string {
  return sha256Hex(id).slice(0, length);
}
