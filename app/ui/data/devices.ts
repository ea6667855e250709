import { liveList } from './live-list.ts';

export const deviceList = liveList({ method: 'devices.list', reread: ['device.upserted'] });

const pairing = liveList({
  method: 'remote.state',
  read: (state) => [{ id: 'state', ...state }],
  replace: ['remote.updated'],
});

/** How this device is found, and who asks to join. Nothing while it loads, or where the page may not know. */
export function usePairing() {
  return pairing.use()[0];
}
