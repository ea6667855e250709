import { isPlainObject } from '../json.ts';

/** The maker's project in the cloud document store, and the key that reports are sealed to. */
export interface PageReceiver {
  publicKey: string;
  project: string;
  apiKey: string;
}

/** An X25519 key as text: 32 bytes in base64url. */
export const keyText = /^[\w-]{43}$/;

/** One fault makes the whole receiver absent: a build half set up must not send to the wrong place. */
export function checkPageReceiver(value: unknown): PageReceiver | undefined {
  if (!isPlainObject(value)) return undefined;
  const { publicKey, project, apiKey } = value;
  if (typeof publicKey !== 'string' || !keyText.test(publicKey)) return undefined;
  return isProjectId(project) && isWebApiKey(apiKey) ? { publicKey, project, apiKey } : undefined;
}

export function isProjectId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z][a-z\d-]{4,28}[a-z\d]$/.test(value);
}

export function isWebApiKey(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{20,100}$/.test(value);
}
