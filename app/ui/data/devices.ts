import { computed } from '@preact/signals';
import { liveList } from './live-list.ts';

export const deviceList = liveList({ method: 'devices.list', reread: ['device.upserted'] });

export const pairingState = liveList({
  method: 'remote.state',
  read: (state) => [{ id: 'state', ...state }],
  replace: ['remote.updated'],
});

/** While somebody holds `pairingState`. */
export const joinRequests = computed(() => pairingState.items.value[0]?.incoming ?? []);

const relay = liveList({
  method: 'remote.relay',
  read: (state) => [{ id: 'state', ...state }],
  replace: ['relay.updated'],
});

/** How this device is found, and who asks to join. Nothing while it loads, or where the page may not know. */
export function usePairing() {
  return pairingState.use()[0];
}

/** How this PC stands with the meeting server. Nothing while it loads, or where the page may not know. */
export function useRelay() {
  return relay.use()[0];
}
