import { attempt } from '../../../common/attempt.ts';
import { asObject, asText } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { dayMs, minuteMs } from '../../../common/time/durations.ts';
import { maxPathBytes, maxUnasked, type OpenedBy } from '../../media/store/file-limits.ts';
import type { Services } from '../../services.ts';
import { freeDiskBytes } from '../../storage/free-disk-bytes.ts';
import type { Holder } from '../files/pieces/read-pieces.ts';

/** A PC across the company's border: the company's, or that of a member. */
export interface PcAcross {
  id: string;
  /** The member. */
  personId?: string;
}

interface Wish {
  by?: OpenedBy;
  /** The size that its line names. */
  announced?: number;
}

type Needs = Pick<Services, 'devices' | 'clock' | 'paths'>;

/** Whoever was away for weeks brings all that is new within days, and what is opened at once. */
const mostADay = 5 * 1024 * mebibyte;
/** Of what is free, the last of which is for what people here do. A file lies there twice while it is stored. */
const [shareAsked, shareUnasked] = [0.4, 0.05];

/** What the PCs of each person sent since then without being asked. */
const brought = new WeakMap<Services['devices'], Map<string, { since: number; bytes: number }>>();

function broughtBy({ devices, clock }: Needs, { personId = '' }: PcAcross): { bytes: number } {
  const byPerson = brought.get(devices) ?? new Map<string, { since: number; bytes: number }>();
  brought.set(devices, byPerson);
  const known = byPerson.get(personId);
  if (known && Math.abs(clock.now() - known.since) < dayMs) return known;
  const today = { since: clock.now(), bytes: 0 };
  byPerson.set(personId, today);
  return today;
}

/** Whether files that nobody here has asked for may still come from there today. */
export function mayBringFiles(services: Needs, pc: PcAcross): boolean {
  return broughtBy(services, pc).bytes < mostADay;
}

/** The PC as the source of a line's file. All that comes across that border comes through here. */
export function lineHolder(
  services: Needs,
  pc: PcAcross,
  id: string,
  { by, announced }: Wish = {},
  freeBytes = freeDiskBytes,
): Holder {
  const free = attempt(() => freeBytes(services.paths.data)) ?? Number.POSITIVE_INFINITY;
  const longest = by === 'colleague' ? maxPathBytes : maxUnasked;
  const unasked = mayBringFiles(services, pc) ? Math.min(announced || maxUnasked, longest, free * shareUnasked) : 0;
  return {
    name: pc.id,
    most: by === 'person' ? Math.min(maxPathBytes, free * shareAsked) : unasked,
    async get(offset) {
      const piece = await services.devices.call(pc.id, 'files.ofLine', { id, offset }, { timeoutMs: minuteMs });
      if (by !== 'person') broughtBy(services, pc).bytes += asText(asObject(piece).data).length;
      return piece;
    },
  };
}
