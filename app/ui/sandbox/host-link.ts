import type { JsonObject } from '../../../common/json.ts';
import { asObject, asText, isPlainObject } from '../../../common/json.ts';
import { pressedInFrame } from './pressed-in-frame.ts';

type HostListener = (params: unknown) => void;

const host = window.parent;
const pending = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
const listeners = new Map<string, Set<HostListener>>();
let lastId = 0;
/** What lies in it reaches the page even when this frame is gone, as it is when the person leaves right after a key. */
let lasting: MessagePort | undefined;

addEventListener('message', ({ source, data, ports }) => {
  if (source !== host || !isPlainObject(data)) return;
  if (ports[0]) lasting = ports[0];
  const { id, method, params, result, error } = data;
  if (method === 'ping' && id !== undefined) post({ id, result: {} });
  else if (typeof method === 'string') tellListeners(method, params);
  else if (typeof id === 'number') {
    if (error) pending.get(id)?.reject(new Error(asText(asObject(error).message) || 'Bridge error'));
    else pending.get(id)?.resolve(result);
    pending.delete(id);
  }
});

/** Before the app's own code could keep the press to itself. */
export function reportPresses(): void {
  const report = ({ isTrusted }: Event) => isTrusted && host.postMessage(pressedInFrame, '*');
  for (const name of ['pointerdown', 'pointerup', 'keydown']) addEventListener(name, report, { capture: true });
}

export function requestHost(method: string, params: JsonObject): Promise<unknown> {
  return new Promise((resolve, reject) => {
    post({ id: ++lastId, method, params });
    pending.set(lastId, { resolve, reject });
  });
}

export function notifyHost(method: string, params: JsonObject): void {
  post({ method, params });
}

export async function callTool(name: string, args: JsonObject): Promise<JsonObject> {
  const { isError, content, structuredContent } = asObject(await requestHost('tools/call', { name, arguments: args }));
  if (isError) throw new Error(asText(asObject([content].flat()[0]).text) || 'Host refused the call');
  return asObject(structuredContent);
}

export function onHost(name: string, listener: HostListener): () => void {
  listeners.set(name, (listeners.get(name) ?? new Set<HostListener>()).add(listener));
  return () => void listeners.get(name)?.delete(listener);
}

export function hasListeners(name: string): boolean {
  return (listeners.get(name)?.size ?? 0) > 0;
}

export function tellListeners(name: string, params: unknown): void {
  for (const listener of [...(listeners.get(name) ?? [])]) {
    try {
      listener(params);
    } catch (error) {
      console.error(error);
    }
  }
}

function post(message: JsonObject): void {
  const sent = { jsonrpc: '2.0', ...message };
  if (lasting && asObject(message.params).name === 'ot_state_set') lasting.postMessage(sent);
  else host.postMessage(sent, '*');
}
