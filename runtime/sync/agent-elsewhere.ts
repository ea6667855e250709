import type { Services } from '../services.ts';
import { DeviceStore } from '../storage/devices/device-store.ts';

/** The other PC on which an agent runs; nothing when it runs on this one. */
export function agentElsewhere(services: Services, agentId: string): string | undefined {
  const deviceId = services.org.get(agentId)?.deviceId;
  return deviceId && deviceId !== new DeviceStore(services.db).self()?.id ? deviceId : undefined;
}
