import { signal } from '@preact/signals';

/** The calls are samples, for pictures of the app. */
export const demoCalls = signal(false);

/** In place of a call: whoever takes the pictures reads here what a press asked for. */
export function isDemoCall(request: { conversationId: string; callId?: string; scope?: unknown }): boolean {
  if (!demoCalls.peek()) return false;
  document.documentElement.dataset[request.callId ? 'demoAnswer' : 'demoCallStart'] = JSON.stringify(request);
  return true;
}
