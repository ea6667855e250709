import { computed, effect, signal } from '@preact/signals';
import { shownPcName } from '../../../../common/records/system-info.ts';
import { chatsById, currentChatId } from '../../data/chats/chat-store.ts';
import { loadError, storeLoaded, systemInfo } from '../../data/load/load-all.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import type { ConnectionFacts } from './connection-text.ts';

/** A link that is back within this time was never gone, for the person. */
const graceMs = { firstOpen: 2000, later: 5000 };

const linkOpen = computed(() => rpc.isOpen);
const downSince = signal<number | null>(null);

export function watchConnection(): () => void {
  return effect(() => {
    downSince.value = null;
    if (linkOpen.value) return;
    const since = Date.now();
    const timer = setTimeout(() => (downSince.value = since), storeLoaded.peek() ? graceMs.later : graceMs.firstOpen);
    return () => clearTimeout(timer);
  });
}

export function connectionFacts(): ConnectionFacts {
  return {
    open: linkOpen.value,
    downSince: downSince.value,
    loaded: storeLoaded.value,
    loadError: loadError.value,
    pc: shownPcName(systemInfo.value),
    outdated: rpc.outdated.value,
    chatOpen: chatsById.value.has(currentChatId.value ?? ''),
  };
}
