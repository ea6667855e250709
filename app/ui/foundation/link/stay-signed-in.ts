import { effect, untracked } from '@preact/signals';
import { browserName } from '../browser-name.ts';
import { readLocal, writeLocal } from '../storage/local-store.ts';
import { rpc } from './rpc.ts';
import { canCall, session } from './session.ts';
import { keepToken, storedToken, token } from './token.ts';

const key = 'ot.staying';

/** The address that the runtime prints signs in until it restarts. In its place this browser gets a token of its own. */
export function staySignedIn(): void {
  if (globalThis.ostrel) return;
  effect(() => {
    const used = token.value;
    if (used && readLocal(key) !== used && session.value?.kind === 'owner' && canCall('session.stay'))
      void untracked(() => oneTab(() => exchange(used)));
  });
}

async function exchange(used: string): Promise<void> {
  const former = readLocal(key);
  // Another tab may have been quicker.
  if (former === used || token.peek() !== used || storedToken() !== used) return;
  const kept = await rpc.call('session.stay', { name: browserName(), former }).catch(() => undefined);
  if (!kept) return;
  writeLocal(key, kept.token);
  keepToken(kept.token);
}

async function oneTab(work: () => Promise<void>): Promise<void> {
  if (navigator.locks) await navigator.locks.request(key, work);
  else await work();
}
