import { effect } from '@preact/signals';
import { rpc } from '../../foundation/link/rpc.ts';
import { isUnknownMethod } from './call-errors.ts';
import { applyCallState, callStates, dropCallState, liveCalls } from './call-store.ts';

let follows = false;

/** Keeps the state of every running call, for the life of the page. */
export function followCallStates(): void {
  if (follows) return;
  follows = true;
  liveCalls.hold();
  rpc.on('calls.state', applyCallState);
  let heard = new Set<string>();
  const asked = new Set<string>();
  let canAsk = true;

  const ask = async (callId: string) => {
    asked.add(callId);
    try {
      const state = await rpc.call('calls.state', { callId });
      if (isRunning(callId)) applyCallState(state);
    } catch (error) {
      asked.delete(callId);
      if (isUnknownMethod(error)) canAsk = false;
    }
  };

  effect(() => {
    const running = liveCalls.items.value.filter(({ state }) => state === 'running');
    const topics = new Set(running.map(({ conversationId }) => `chat:${conversationId}`));
    rpc.unsubscribe([...heard].filter((topic) => !topics.has(topic)));
    rpc.subscribe([...topics].filter((topic) => !heard.has(topic)));
    heard = topics;

    const ids = new Set(running.map(({ callId }) => callId));
    for (const id of callStates.peek().keys()) if (!ids.has(id)) dropCallState(id);
    for (const id of asked) if (!ids.has(id)) asked.delete(id);
    if (canAsk) for (const id of ids) if (!asked.has(id)) void ask(id);
  });
  // What changed while the link was down came by no event.
  rpc.onOpen(() => {
    for (const id of [...asked]) void ask(id);
  });
}

function isRunning(id: string): boolean {
  return liveCalls.items.peek().some(({ callId, state }) => callId === id && state === 'running');
}
