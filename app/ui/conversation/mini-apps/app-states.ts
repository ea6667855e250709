// What mini-apps keep is what the person typed into them. The newest state of each waits here until the runtime has it,
// also while the link is gone and when the page is left or ends.
import { blockId } from '../../../../common/blocks/block.ts';
import { isPlainObject } from '../../../../common/json.ts';
import { listen } from '../../controls/listen.ts';
import { Outbox } from '../../data/storage/outbox.ts';
import type { Outcome } from '../../data/storage/outbox-delivery.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPassingFailure } from '../../foundation/link/rpc-error.ts';

interface AppRef {
  messageId: string;
  blockIndex: number;
}

interface AppState extends AppRef {
  at: number;
  state: unknown;
}

const keyOf = ({ messageId, blockIndex }: AppRef) => blockId(messageId, blockIndex);

/** An app may give a state at every key, or without end. */
const collectMs = 300;
const collected = new Map<string, AppState>();
let collecting: ReturnType<typeof setTimeout> | undefined;

const outbox = new Outbox<AppState>({
  prefix: 'app-state:',
  key: keyOf,
  at: ({ at }) => at,
  valid: (value): value is AppState =>
    isPlainObject(value) && typeof value.messageId === 'string' && typeof value.blockIndex === 'number',
});
const delivery = outbox.delivery(send);

listen(window, 'pagehide', handOver);
listen(document, 'visibilitychange', handOver);

export function keepAppState({ messageId, blockIndex }: AppRef, state: unknown): void {
  const kept = { messageId, blockIndex, state, at: Date.now() };
  collected.set(keyOf(kept), kept);
  collecting ??= setTimeout(handOver, collectMs);
}

export async function readAppState({ messageId, blockIndex }: AppRef): Promise<unknown> {
  const key = keyOf({ messageId, blockIndex });
  const waiting = collected.get(key) ?? (await outbox.get(key));
  return (waiting ?? (await rpc.call('blocks.state', { messageId, blockIndex }))).state ?? null;
}

/** Now, and from then on over every new link. */
export function sendAppStates(): Promise<void> {
  delivery.start();
  return delivery.run();
}

function handOver(): void {
  clearTimeout(collecting);
  collecting = undefined;
  if (!collected.size) return;
  for (const state of collected.values()) void outbox.put(state);
  collected.clear();
  void sendAppStates();
}

async function send({ messageId, blockIndex, at, state = null }: AppState): Promise<Outcome> {
  // What the person has typed on another device since then stays.
  const age = Math.max(0, Date.now() - at);
  return rpc.call('blocks.state', { messageId, blockIndex, state, age }).then(
    () => 'sent',
    (error) => (isPassingFailure(error) ? 'waiting' : 'refused'),
  );
}
