import type { Origin } from '../../../../common/origin.ts';
import { dayMs } from '../../../../common/time/durations.ts';
import type { Services } from '../../../services.ts';

const namespace = 'mail.heard';
const rememberedMs = 30 * dayMs;

/**
 * Whether new mail is news to the agent who works here. Each of the person's PCs watches the mailbox, and one that was
 * off reports late what was answered long ago. Mail whose messages are not known counts as news.
 */
export function isNewsOfMail(
  { kv, clock, pcs }: Pick<Services, 'kv' | 'clock' | 'pcs'>,
  agentId: string,
  { label, mailProvenance }: Origin,
): boolean {
  const keys = (mailProvenance?.messageIds ?? []).map((id) => `${label}|${id}`);
  if (keys.length === 0 || pcs.agentElsewhere(agentId)) return true;
  const unheard = keys.filter((key) => kv.get(namespace, key) === undefined);
  kv.deleteOlder(namespace, clock.now() - rememberedMs);
  for (const key of unheard) kv.set(namespace, key, agentId, clock.now());
  return unheard.length > 0;
}
