import type { Agent } from '../../common/records/agent.ts';
import type { Services } from '../server/services.ts';
import { DeviceStore } from '../storage/devices/device-store.ts';

/** The id of the PC an agent runs on, when that is not this one. */
export function runsElsewhere({ db }: Pick<Services, 'db'>, { deviceId }: Pick<Agent, 'deviceId'>): string | undefined {
  return deviceId && deviceId !== new DeviceStore(db).self()?.id ? deviceId : undefined;
}
