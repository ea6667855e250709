import type { Agent } from '../../../common/records/agent.ts';
import type { Device } from '../../../common/records/device.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

type Pcs = Pick<Services, 'pcs'>;

/** How much longer each next PC waits before it takes over an agent whose PC is away. */
const turnMs = 3 * minuteMs;

/** The person has stopped all agent work there, and it ends by their own press alone: its agents don't go on elsewhere. */
export function isWorkStopped({ caps }: Pick<Device, 'caps'>): boolean {
  return caps.workStopped === true;
}

/**
 * Where the agent is at home, this PC among them: where it works, and on all of the person's own PCs, unless it has homes of
 * its own. Where a PC is for communication only, nobody works.
 */
export function homePcs({ pcs }: Pcs, { deviceId, homes }: Pick<Agent, 'deviceId' | 'homes'>): Device[] {
  const self = pcs.self();
  const runsOn = deviceId ?? self?.id;
  return [self ?? [], pcs.own()]
    .flat()
    .filter(({ id, commOnly }) => id === runsOn || (!commOnly && (homes?.includes(id) ?? true)))
    .sort((a, b) => (a.n ?? Infinity) - (b.n ?? Infinity) || (a.id < b.id ? -1 : 1));
}

/** The person's other PCs that share the agent's home project and browser with this one. */
export function otherHomes({ agents, pcs }: Pick<Services, 'agents' | 'pcs'>, agentId: string): string[] {
  const agent = agents.get(agentId);
  const homes = agent && agent.archivedAt === undefined ? homePcs({ pcs }, agent) : [];
  return homes.some(({ self }) => self) ? homes.flatMap(({ id, self }) => (self ? [] : id)) : [];
}

/**
 * Whether this PC takes over the agent of a PC that has been away for so long. All PCs wait in the same order. Nobody waits
 * for one that was removed, and it may have been the agent's only home.
 */
export function takesOver(services: Pcs, agent: Agent, { awayMs, isRemoved }: { awayMs: number; isRemoved: boolean }) {
  const others = otherPcs(services, agent);
  const next = others.length > 0 || !isRemoved ? others : otherPcs(services, { deviceId: agent.deviceId });
  const place = next.findIndex(({ self }) => self);
  return place >= 0 && awayMs >= (isRemoved ? place : place + 1) * turnMs;
}

/** Of the PCs that can take over an agent whose PC is away, the one whose turn comes first, and how long it waits for that. */
export function nextPc(services: Pick<Services, 'pcs' | 'devices' | 'workStop'>, agent: Agent) {
  const { devices, workStop } = services;
  const others = otherPcs(services, agent);
  const place = others.findIndex((pc) =>
    pc.self ? !workStop.holds('moves') : devices.isOnline(pc.id) && !isWorkStopped(pc),
  );
  const pc = others[place];
  return pc && { pc, afterMs: (place + 1) * turnMs };
}

function otherPcs(services: Pcs, agent: Pick<Agent, 'deviceId' | 'homes'>): Device[] {
  return homePcs(services, agent).filter(({ id }) => id !== agent.deviceId);
}

/** The PC that an agent goes on at when this one quits. */
export function handOverTarget(services: Pick<Services, 'pcs' | 'devices'>, agent: Agent): Device | undefined {
  return homePcs(services, agent).find((pc) => !pc.self && services.devices.isOnline(pc.id) && !isWorkStopped(pc));
}
