import { sharedName } from '../../../../../common/devices/crossings.ts';
import type { DeviceView } from '../../../../../common/records/device.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { listText } from '../../../../../common/text/present-texts.ts';
import { dayMs, minuteMs, secondMs } from '../../../../../common/time/durations.ts';
import { relativeTime } from '../../../controls/time-texts.ts';
import { compactLayout } from '../../../foundation/layout.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { isOnPc } from '../../../foundation/platform.ts';

const measuredMs = 5 * minuteMs;
const updateMs = 20 * minuteMs;
const staleMs = 30 * dayMs;
const statusWords: Partial<Record<string, string>> = {
  online: 'Online',
  connecting: 'Connecting…',
  offline: 'Not reachable',
};

interface HintFacts {
  person?: string;
  /** " on this PC", where others may have seen a phone since. */
  onThisPc?: string;
  /** "1.2.0", or how it is behind another PC's. */
  version?: string;
  now: number;
}

export function deviceHint(device: DeviceView, { person, onThisPc = '', version, now }: HintFacts): string {
  if (device.unclaimed) {
    const where = device.kind === 'pc' ? 'here and on that PC' : 'here';
    return `A CEO added this as your device. If it is yours, say so ${where}: until then it gets none of your own chats and files. If not, ask a CEO to remove it.`;
  }
  const [disputed] = (device.ofCompany && device.disputed) || [];
  if (disputed) {
    const { name, owner } = disputed;
    return pcText(
      `It removed ${name}, which still asks to link with this PC. Ask ${owner} in person or by phone: if they have ${name}, and this one is lost or stolen, say so here.`,
    );
  }
  if (device.self && device.disputed) {
    const names = listText(device.disputed.map(({ name }) => name));
    return pcText(
      `This PC · ${names} asks to come back: a device had removed it that is out itself. If it was not lost or stolen, say so here.`,
    );
  }
  const parts = [...statusParts(device, { person, onThisPc, now }), device.commOnly && 'Communication only', version];
  const more = [formerText(device, now), linkText(device, now), lagText(device), untakenText(device)];
  return [...parts, ...more].filter(Boolean).join(' · ');
}

/** A stolen PC may have swapped names with another. */
export function formerText({ former }: DeviceView, now: number): string | undefined {
  return former && `Called ${former.name} until ${relativeTime(former.until, now)}`;
}

/** A press for this, where somebody had removed the PC. */
export function stillHasText({ name, owner }: { name: string; owner?: string }): string {
  return owner ? `${owner} still has ${name}` : `I still have ${name}`;
}

/** A device that only ever came to another PC may be in daily use, and has no time here but that of its pairing. */
export function lastUse({ lastSeenAt, pairedAt }: DeviceView, onThisPc: string): number | undefined {
  return lastSeenAt ?? (onThisPc ? undefined : pairedAt);
}

/** A phone or browser that nobody has used for long, as far as this PC knows. */
export function isStale(device: DeviceView, now: number, onThisPc: string): boolean {
  const at = lastUse(device, onThisPc);
  const isAway = device.status === 'offline' && device.revokedAt === undefined;
  return device.kind !== 'pc' && isAway && at !== undefined && now - at >= staleMs;
}

function statusParts(device: DeviceView, { person, onThisPc, now }: HintFacts): (string | undefined)[] {
  const { self, kind, status, lastSeenAt } = device;
  const seen = lastSeenAt === undefined ? undefined : relativeTime(lastSeenAt, now);
  if (self) return [isOnPc ? 'This PC' : 'PC', person];
  if (device.kind !== 'pc') {
    if (device.asks) return [kind === 'phone' || compactLayout.value ? 'This phone' : 'This browser', person];
    const used = status === 'online' ? 'Last used just now' : seen && `Last used${onThisPc} ${seen}`;
    return [kind === 'phone' ? 'Phone' : 'Browser', person, used];
  }
  const { outdated, away, joinedAs } = device;
  // Members' PCs have no links with each other, so nothing here tells whether it is on.
  if (joinedAs === 'colleague') return ['PC', person];
  if (outdated) return ['PC', person, `Older Tamsel ${outdated.version ?? ''}`.trim().concat(' – update it to link')];
  if (status !== 'online' && away) {
    const since = relativeTime(away.at, now);
    const isUpdating = away.reason === 'update' && now - away.at < updateMs;
    if (isUpdating) return ['PC', person, 'Updating…', `since ${since}`];
    const words = { update: 'Not back after its update', 'session-end': 'Signed out or shut down', quit: 'App closed' };
    return ['PC', person, words[away.reason], since];
  }
  return ['PC', person, statusWords[status] ?? status, status === 'online' || !seen ? undefined : `Last seen ${seen}`];
}

function lagText({ behind }: DeviceView): string | undefined {
  return behind ? `Up to ${countOf(behind, 'change')} behind` : undefined;
}

function untakenText({ untaken = [] }: DeviceView): string | undefined {
  const words = untaken.map((kind) => sharedName(kind) ?? 'other changes');
  return words.length > 0 ? `Some changes can’t get there yet: ${listText([...new Set(words)])}` : undefined;
}

function linkText({ status, link }: DeviceView, now: number): string | undefined {
  if (!link || now - link.at > measuredMs || status !== 'online') return undefined;
  const { rttMs, slow } = link;
  const time = rttMs < secondMs ? `${rttMs} ms` : `${(rttMs / secondMs).toFixed(1)} s`;
  return slow ? `Slow connection · ${time}` : time;
}
