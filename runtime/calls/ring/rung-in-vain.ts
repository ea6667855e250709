import { callStateAt } from '../../../common/calls/call-state.ts';
import { callRecordOf } from '../../../common/chats/call-lines.ts';
import { isOwnersOwn } from '../../../common/records/message.ts';
import { hourMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';

/** Of the whole company, more than most write in an hour. */
const linesLookedAt = 1000;
const restMs = hourMs;
const maxMissed = 2;

/** Whether the person has declined the agent's last ring or let two pass, within the hour and with no word since. */
export function rangInVain({ chats, clock }: Pick<Services, 'chats' | 'clock'>, agentId: string): boolean {
  const now = clock.now();
  let missed = 0;
  for (const line of chats.messageStore.newest(linesLookedAt)) {
    if (line.createdAt <= now - restMs || (line.kind === 'text' && isOwnersOwn(line))) return false;
    const record = callRecordOf(line);
    const { ring } = record ?? {};
    if (!record || !ring || (ring.by !== agentId && !ring.also?.includes(agentId))) continue;
    const state = callStateAt(record, now);
    if (state === 'declined') return true;
    if (state !== 'missed') return false;
    if (++missed === maxMissed) return true;
  }
  return false;
}
