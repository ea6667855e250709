import { computed } from '@preact/signals';
import { canCall } from '../foundation/link/session.ts';
import { liveList } from './live-list.ts';

export const deviceList = liveList({ method: 'devices.list', reread: ['device.upserted', 'person.upserted'] });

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

/** While somebody holds `useRelay`. A page that may not know takes it for so. */
export const hasMeetingServer = computed(
  () => !canCall('remote.relay') || (relay.items.value[0]?.status ?? 'off') !== 'off',
);

/** How this device is found, and who asks to join. Nothing while it loads, or where the page may not know. */
export function usePairing() {
  return pairingState.use()[0];
}

/** How this PC stands with the meeting server. Nothing while it loads, or where the page may not know. */
export function useRelay() {
  return relay.use()[0];
}
