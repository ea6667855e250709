import { asObject } from '../json.ts';
import { checkPageReceiver, type PageReceiver } from './page-receiver.ts';

export interface Receiver extends PageReceiver {
  /** A stand-in for the store on this machine. The pages never have one. */
  endpoint?: string;
}

export const publicDocumentStore = 'https://firestore.googleapis.com';

export function checkReceiver(value: unknown): Receiver | undefined {
  const receiver = checkPageReceiver(value);
  const { endpoint: given } = asObject(value);
  if (!receiver || given === undefined) return receiver;
  const endpoint = localEndpoint(given);
  return endpoint ? { ...receiver, endpoint } : undefined;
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
