import { isPlainObject } from '../json.ts';

/** The maker's project in the cloud document store, and the key that reports are sealed to. */
export interface Receiver {
  publicKey: string;
  project: string;
  apiKey: string;
  /** A stand-in for the store on this machine. The pages never have one. */
  endpoint?: string;
}

export const publicDocumentStore = 'https://firestore.googleapis.com';

/** An X25519 key as text: 32 bytes in base64url. */
export const keyText = /^[\w-]{43}$/;

export function isProjectId(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z][a-z\d-]{4,28}[a-z\d]$/.test(value);
}

export function isWebApiKey(value: unknown): value is string {
  return typeof value === 'string' && /^[\w-]{20,100}$/.test(value);
}

/** One fault makes the whole receiver absent: a build half set up must not send to the wrong place. */
export function checkReceiver(value: unknown): Receiver | undefined {
  if (!isPlainObject(value)) return undefined;
  const { publicKey, project, apiKey } = value;
  if (typeof publicKey !== 'string' || !keyText.test(publicKey)) return undefined;
  if (!isProjectId(project) || !isWebApiKey(apiKey)) return undefined;
  if (value.endpoint === undefined) return { publicKey, project, apiKey };
  const endpoint = localEndpoint(value.endpoint);
  return endpoint ? { publicKey, project, apiKey, endpoint } : undefined;
}

/** Nothing for an address that leads off this machine. */
function localEndpoint(value: unknown): string | undefined {
  const parts =
    typeof value === 'string' && /^(https?:\/\/(?:127\.0\.0\.1|localhost|\[::1\]))(?::(\d+))?\/?$/i.exec(value);
  if (!parts) return undefined;
  const [, origin = '', digits] = parts;
  if (digits === undefined) return origin.toLowerCase();
  const port = Number(digits);
  return port >= 1 && port <= 65_535 ? `${origin.toLowerCase()}:${port}` : undefined;
}

/** `store` is where the document store answers when the receiver names no stand-in. */
export function documentsBase(
  { project, endpoint }: Pick<Receiver, 'project' | 'endpoint'>,
  store = publicDocumentStore,
): string {
  return `${endpoint ?? store}/v1/projects/${encodeURIComponent(project)}/databases/(default)/documents`;
}
