import type { Services } from '../services.ts';

/** The other PC that holds an agent, while that PC is offline. */
export function offlineHomePc({ pcs, devices }: Services, agentId: string): { name: string } | undefined {
  const deviceId = pcs.agentElsewhere(agentId);
  return deviceId === undefined || devices.isOnline(deviceId) ? undefined : pcs.store.get(deviceId);
}
