import type { Agent } from '../../../common/records/agent.ts';
import type { Device } from '../../../common/records/device.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

type Pcs = Pick<Services, 'pcs'>;

/** How much longer each next PC waits before it takes over an agent whose PC is away. */
const turnMs = 3 * minuteMs;

/** Where the agent is at home, this PC among them: all of the person's own PCs, unless it has homes of its own. */
export function homePcs({ pcs }: Pcs, { homes }: Agent): Device[] {
  return [pcs.self() ?? [], pcs.own()]
    .flat()
    .filter(({ id }) => !homes || homes.includes(id))
    .sort((a, b) => (a.n ?? Infinity) - (b.n ?? Infinity) || (a.id < b.id ? -1 : 1));
}

/** Whether this PC takes over the agent of a PC that has been away for so long. All PCs wait in the same order. */
export function takeoverChoice(services: Pcs, agent: Agent, awayMs: number): 'now' | 'soon' | 'never' {
  const others = homePcs(services, agent).filter(({ id }) => id !== agent.deviceId);
  const place = others.findIndex(({ self }) => self);
  if (place < 0) return 'never';
  return awayMs >= (place + 1) * turnMs ? 'now' : 'soon';
}

/** The PC that an agent goes on at when this one quits. */
export function handOverTarget(services: Pick<Services, 'pcs' | 'devices'>, agent: Agent): Device | undefined {
  return homePcs(services, agent).find(({ id, self }) => !self && services.devices.isOnline(id));
}
