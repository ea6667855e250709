import { computed, effect, signal } from '@preact/signals';
import type { RuntimeStatus } from '../../../../common/desktop/desktop-api.ts';
import { shownPcName } from '../../../../common/records/system-info.ts';
import { chatsById, currentChatId } from '../../data/chats/chat-store.ts';
import { loadError, offlineSince, storeLoaded, systemInfo, updateState } from '../../data/load/store-state.ts';
import { desktopApi, hostedLimit, hostFacts } from '../../foundation/hosts.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { readPersonMarker } from '../../web-app/person-marker.ts';
import type { ConnectionFacts } from './connection-text.ts';

/** A link that is back within this time was never gone, for the person. */
const graceMs = { firstOpen: 2000, later: 5000 };

const linkOpen = computed(() => rpc.isOpen);
const downSince = signal<number | null>(null);
/** For so long that the PC may have another address by now. */
export const addressIsLost = signal(false);
export const linkIsAway = computed(() => downSince.value !== null);
const engine = signal<RuntimeStatus | null>(null);

desktopApi?.onRuntime?.((status) => void (engine.value = status));

export function linkDownTimer(): () => void {
  let wasOpen = isPcWindow;
  return effect(() => {
    downSince.value = null;
    if (linkOpen.value) {
      wasOpen = true;
      return;
    }
    const since = Date.now();
    const timer = setTimeout(() => (downSince.value = since), wasOpen ? graceMs.later : graceMs.firstOpen);
    return () => clearTimeout(timer);
  });
}

export function connectionFacts(): ConnectionFacts {
  const now = Date.now();
  return {
    open: linkOpen.value,
    downSince: downSince.value,
    addressIsLost: addressIsLost.value,
    loaded: storeLoaded.value,
    loadError: loadError.value,
    desktop: isPcWindow,
    engine: engine.value,
    updating: isPcWindow && updateState.value?.status === 'installing',
    limit: hostedLimit(now),
    ...hostFacts.value,
    refused: rpc.refused.value,
    cachedAt: offlineSince.value,
    pc: hostFacts.value.pc ?? shownPcName(systemInfo.value),
    isColleagues: readPersonMarker() !== undefined,
    outdated: rpc.outdated.value,
    chatOpen: chatsById.has(currentChatId.value ?? ''),
    now,
  };
}
