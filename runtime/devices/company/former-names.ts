// Any of a person's PCs may rename the others. A stolen one could swap names with another that way, and the person would
// remove that one in its place. So this PC keeps what each was called here before.
import type { DeviceView } from '../../../common/records/device.ts';
import { dayMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

const namespace = 'device.names';
const shownMs = 30 * dayMs;

interface Known {
  name: string;
  /** What it was called before its first change of late, and when that was. */
  former?: string;
  at?: number;
}

type Needs = Pick<Services, 'kv' | 'clock' | 'numbers' | 'bus'>;

/** Gives what ends it. */
export function followNames({ kv, clock, numbers, bus }: Needs): () => void {
  const look = (n: number) => {
    const { ref, name } = numbers.device(n) ?? {};
    const known = ref ? kv.get<Known>(namespace, ref) : undefined;
    if (!ref || !name || known?.name === name) return;
    const now = clock.now();
    const isRecent = known?.at !== undefined && Math.abs(now - known.at) < shownMs;
    const before = isRecent ? { former: known?.former, at: known?.at } : known && { former: known.name, at: now };
    kv.set(namespace, ref, { name, ...before }, now);
  };
  for (const { n } of numbers.devices()) look(n);
  return bus.on('numbers.changed', ({ list, n }) => list === 'devices' && look(n));
}

/** The person has named it here. */
export function nameGivenHere({ kv, clock }: Pick<Needs, 'kv' | 'clock'>, id: string, name: string): void {
  kv.set(namespace, id, { name }, clock.now());
}

export function formerName({ kv, clock }: Pick<Needs, 'kv' | 'clock'>, id: string): DeviceView['former'] {
  const { name, former, at } = kv.get<Known>(namespace, id) ?? {};
  const isShown = former !== undefined && former !== name && at !== undefined && Math.abs(clock.now() - at) < shownMs;
  return isShown ? { name: former, until: at } : undefined;
}
