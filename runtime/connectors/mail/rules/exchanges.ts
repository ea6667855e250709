import { hourMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';

const namespace = 'mail.exchanges';
/** People seldom answer so many times so soon. */
const maxUnasked = 3;
const soonMs = hourMs;

interface Exchange {
  count: number;
  at: number;
}

type Needs = Pick<Services, 'kv' | 'clock'>;

/** A reply went to the address in work that mail alone began. */
export function noteExchange(services: Needs, appId: string, address: string): void {
  const { kv, clock } = services;
  const now = clock.now();
  const count = exchangesWith(services, appId, address);
  kv.deleteOlder(namespace, now - soonMs);
  // Beyond that the person was asked, and wants it to go on.
  kv.set(namespace, keyOf(appId, address), { count: count < maxUnasked ? count + 1 : 1, at: now }, now);
}

/** Whether the mailbox may be talking to a machine, which would never end. */
export function mayBeCircle(services: Needs, appId: string, address: string): boolean {
  return exchangesWith(services, appId, address) >= maxUnasked;
}

function exchangesWith({ kv, clock }: Needs, appId: string, address: string): number {
  const last = kv.get<Exchange>(namespace, keyOf(appId, address));
  return last && Math.abs(clock.now() - last.at) < soonMs ? last.count : 0;
}

function keyOf(appId: string, address: string): string {
  return `${appId} ${address.toLowerCase()}`;
}
