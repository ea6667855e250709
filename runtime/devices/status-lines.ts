// What the status file says of the company's other devices.
import { attempt } from '../../common/attempt.ts';
import { dropUndefined } from '../../common/columns.ts';
import { closedDoor } from '../../common/devices/direct-links.ts';
import { asText } from '../../common/json.ts';
import { type Device, type DeviceView, isLinkablePhone } from '../../common/records/device.ts';
import { cleanName } from '../../common/text/clean-name.ts';
import { oneLine } from '../../common/text/cut-text.ts';
import { weekMs } from '../../common/time/durations.ts';
import type { Services } from '../services.ts';
import type { Finding, StatusEntry } from '../storage/status-entry.ts';
import { syncLag } from '../sync/records/sync-lag.ts';
import { type ReachablePhone, withTheirPcs } from './phones/list-phones.ts';

interface DeviceFact {
  n?: number;
  name: string;
  kind: 'pc' | 'phone';
  state: 'linked' | 'waiting' | 'outdated' | 'removed';
  since?: number;
  /** The PC that a phone is attached to, when not this one. */
  via?: string;
  rttMs?: number;
  slow?: true;
  version?: string;
}

/** A PC for communication only, on which agents run all the same. */
interface CommOnlyHome {
  device: string;
  agents: string[];
}

export interface SyncLag {
  n: number;
  name: string;
  /** How many changes it lacks at most. */
  behind: number;
  linkedAt?: number;
}

type StatusServices = Pick<Services, 'pcs' | 'devices' | 'phoneUse' | 'agents' | 'numbers' | 'clock' | 'settings'>;

/** One entry per other PC and phone, one per communication-only PC that agents run on, and one where no device comes in. */
export function deviceStatusLines(services: StatusServices): StatusEntry[] {
  const homes = attempt(() => commOnlyHomes(services)) ?? [];
  const others = deviceFacts(services).map(deviceFinding);
  const findings = [...others, ...homes.map(homeFinding), ...(others.length > 0 ? doorFindings(services) : [])];
  return findings.map(([word, reason]) => ({ word, part: 'Devices', reason: oneLine(reason) }));
}

/** Nothing without another PC. */
export function syncStatusLine(services: Pick<Services, 'db' | 'numbers'>): StatusEntry | undefined {
  return syncFinding(syncLag(services));
}

export function deviceFacts(services: StatusServices): DeviceFact[] {
  const listed = services.pcs.store.list({ includeRevoked: true, kinds: ['pc', 'phone'], whose: 'everybody' });
  const phones = new Map(withTheirPcs(services, listed.filter(isLinkablePhone)).map((phone) => [phone.id, phone]));
  const views = new Map(services.devices.list().map((view) => [view.id, view]));
  return listed
    .filter(({ self }) => !self)
    .flatMap((device) => {
      const fact = stateOf(services, device, phones.get(device.id), views.get(device.id));
      const { n, name, kind } = device;
      return fact ? dropUndefined<DeviceFact>({ n, name: cleanName(name), kind: kind as 'pc' | 'phone', ...fact }) : [];
    })
    .sort((a, b) => (a.n ?? Number.POSITIVE_INFINITY) - (b.n ?? Number.POSITIVE_INFINITY) || 0);
}

function stateOf(
  { devices, clock }: StatusServices,
  device: Device,
  phone: ReachablePhone | undefined,
  view: DeviceView | undefined,
): Omit<DeviceFact, 'n' | 'name' | 'kind'> | undefined {
  const { id, n, kind, status, revokedAt, lastSeenAt: since } = device;
  if (revokedAt !== undefined || status === 'revoked') {
    const isRecent = n !== undefined && revokedAt !== undefined && Math.abs(clock.now() - revokedAt) < weekMs;
    return isRecent ? { state: 'removed', since: revokedAt } : undefined;
  }
  if (kind === 'phone') {
    if (phone?.pc) return { state: 'linked', via: cleanName(phone.pc) };
    return phone && (devices.isOnline(id) ? { state: 'linked' } : { state: 'waiting', since });
  }
  if (!view || view.status === 'pairing' || device.joinedAs === 'colleague') return undefined;
  if (view.kind === 'pc' && view.outdated)
    return { state: 'outdated', since, version: cleanVersion(view.outdated.version) };
  if (view.status !== 'online') return { state: 'waiting', since };
  return { state: 'linked', since: devices.linkedSince(id), rttMs: view.link?.rttMs, slow: view.link?.slow };
}

function deviceFinding({ n, name, kind, state, since, via, rttMs, slow, version }: DeviceFact): Finding {
  const label = `${numbered(n, name)}${kind === 'phone' ? ' (phone)' : ''}: ${state}`;
  const shown = `${label}${since === undefined ? '' : ` since ${timeText(since)}`}`;
  switch (state) {
    case 'linked':
      if (slow) return ['fallback', `${shown}, slow link (${rttMs} ms) – calls take longer`];
      return ['ok', `${shown}${via ? ` through ${via}` : ''}${rttMs === undefined ? '' : ` (${rttMs} ms)`}`];
    case 'waiting': {
      const then = kind === 'pc' ? 'work for it waits until it is back' : 'it links again when it is on';
      return ['waits', `${shown} – ${then}`];
    }
    case 'outdated': {
      const runs = version ? `Tamsel ${version}` : 'an older Tamsel';
      return [
        'needs you',
        `${shown} – runs ${runs}, below the version floor, and links only for its update; update it (Settings › Devices › Update, or on that PC)`,
      ];
    }
    case 'removed':
      return ['ok', shown];
  }
}

function commOnlyHomes({ pcs, agents, numbers }: StatusServices): CommOnlyHome[] {
  const devices = pcs.store.list({ kinds: ['pc'] }).filter(({ commOnly }) => commOnly);
  if (devices.length === 0) return [];
  const users = new Map(numbers.users().map(({ ref, n }) => [ref, n]));
  const ownId = pcs.self()?.id;
  return devices.flatMap(({ id, n, name }) => {
    const there = agents.list().filter((agent) => (agent.deviceId ?? ownId) === id);
    const names = there.map((agent) => numbered(users.get(agent.id), agent.name));
    return names.length > 0 ? { device: numbered(n, cleanName(name)), agents: names } : [];
  });
}

function homeFinding({ device, agents }: CommOnlyHome): Finding {
  const [run, them, it] = agents.length > 1 ? ['run', 'them', 'them'] : ['runs', 'it', 'it'];
  return [
    'needs you',
    `${device} is communication only, yet ${agents.join(', ')} ${run} there – no turn starts for ${them}; agents.update device moves ${it} to another PC, or the person allows tools and agents there (Settings › Devices)`,
  ];
}

function doorFindings({ settings, pcs }: Pick<Services, 'settings' | 'pcs'>): Finding[] {
  const closed = closedDoor(settings.get().devices.peer, pcs.self()?.addresses ?? []);
  if (!closed) return [];
  const why = {
    off: 'devices.peer is off',
    'no tailnet': 'devices.peer lets them in over Tailscale alone, and this PC has no address there',
  };
  const text = `no device links straight to this PC – ${why[closed]}; the person opens it in Settings › Devices › Connection`;
  return [[closed === 'off' ? 'fallback' : 'needs you', text]];
}

export function syncFinding(devices: SyncLag[]): StatusEntry | undefined {
  if (devices.length === 0) return undefined;
  const late = devices.filter(({ behind }) => behind > 0);
  const labels = devices.map(({ n, name }) => numbered(n, cleanName(name)));
  if (late.length === 0)
    return { word: 'ok', part: 'Sync', reason: `every device holds every change (${labels.join(', ')})` };
  const lags = late.map(({ n, name, behind, linkedAt }) => {
    const last = linkedAt === undefined ? 'never linked up yet' : `last complete link-up ${timeText(linkedAt)}`;
    return `${numbered(n, cleanName(name))}: up to ${behind} changes behind, ${last}`;
  });
  const reason = `${lags.join(', ')} – it catches up by itself at its next link-up`;
  return { word: 'waits', part: 'Sync', reason: oneLine(reason) };
}

function numbered(n: number | undefined, name: string): string {
  return n === undefined ? name : `${n} ${name}`;
}

/** "03-02 09:00 UTC" */
function timeText(at: number): string {
  return `${new Date(at).toISOString().slice(5, 16).replace('T', ' ')} UTC`;
}

function cleanVersion(version: unknown): string {
  return asText(version)
    .replace(/[^\w.+-]|_/g, '')
    .slice(0, 40);
}
