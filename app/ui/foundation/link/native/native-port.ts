import type { JsonObject } from '../../../../../common/json.ts';
import { asObject, asText, tryParseJson } from '../../../../../common/json.ts';
import { phoneHostPort } from '../../hosts.ts';

// Messages between the page and the Android app that hosts it. They travel as JSON, and `t` names their kind.

type NativeMessage = JsonObject & { t: string };

/** The latest of these is kept, and handed at once to whoever starts to listen. */
const stickyKinds = ['companies', 'status', 'crash', 'usage', 'link.state', 'phoneAudio', 'bubble.state'];
const kept = new Map<string, NativeMessage>();
const handlers = new Map<string, Set<(message: NativeMessage) => void>>();

export function startNativePort(): void {
  if (!phoneHostPort) return;
  kept.set('port', { t: 'port' });
  phoneHostPort.onmessage = ({ data }) => dispatchNative(tryParseJson(data));
  // The host holds its messages back until it has heard from the page.
  nativePost({ t: 'ready' });
}

/** False when there is no host, or it could not be reached. */
export function nativePost(message: NativeMessage): boolean {
  try {
    phoneHostPort?.postMessage(JSON.stringify(message));
    return phoneHostPort !== undefined;
  } catch {
    return false;
  }
}

export function onNative(kind: string, handler: (message: NativeMessage) => void): () => void {
  const ofKind = handlers.get(kind) ?? new Set();
  handlers.set(kind, ofKind.add(handler));
  const last = kept.get(kind);
  if (last) runHandler(handler, last);
  return () => void ofKind.delete(handler);
}

export function forgetNative(kind: string): void {
  kept.delete(kind);
}

export function hostStatusValue(field: string): unknown {
  return kept.get('status')?.[field];
}

export function hostFeature(field: string): boolean {
  return hostStatusValue(field) === true;
}

function dispatchNative(value: unknown): void {
  const message = { ...asObject(value), t: asText(asObject(value).t) };
  if (!message.t || message.t === 'port') return;
  if (stickyKinds.includes(message.t)) kept.set(message.t, message);
  for (const handler of [...(handlers.get(message.t) ?? [])]) runHandler(handler, message);
}

function runHandler(handler: (message: NativeMessage) => void, message: NativeMessage): void {
  try {
    handler(message);
  } catch (error) {
    console.error('[native-port] handler failed', error);
  }
}
