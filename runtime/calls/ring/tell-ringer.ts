import type { CallRing } from '../../../common/records/call.ts';
import { guardedAsync } from '../../../machine/log/log.ts';
import { chatCoalesceKey } from '../../org/delivery/wake-keys.ts';
import type { Services } from '../../services.ts';
import { wordsOfChat } from '../../turns/input/words-of.ts';
import { lastingWords, wordsFor } from '../../visibility/whose-words.ts';
import type { CallRow } from '../log/call-rows.ts';
import { ringerName } from './ring-alerts.ts';
import { clearRing } from './ring-push.ts';

/** On the PC that rang: takes the ring off the phones, and wakes the agent when nobody came. */
export function tellRinger(services: Services, { row, record, state }: CallRow, ring: CallRing): void {
  const { conversationId } = row;
  const { by, why, declined } = ring;
  const pushed = { callId: record.id, conversationId, title: `${ringerName(services, by)} calls`, body: why };
  void guardedAsync(services.log, 'ring notices not cleared', () => clearRing(services, pushed));
  if (state !== 'declined' && state !== 'missed') return;
  const about = `my call about "${why.replaceAll('"', "'")}"`;
  const what = declined
    ? `The person declined ${about} on ${declined.name || 'a device'}.`
    : `Nobody picked up ${about}.`;
  const note = `${what} I write what I wanted in this chat, or call again later when it still matters.`;
  const coalesceKey = chatCoalesceKey(conversationId);
  const wokenBy = ring.behind ? wordsFor(ring.behind) : lastingWords(wordsOfChat(services, by, conversationId));
  services.wakes.wake({ agentId: by, reason: 'message', conversationId, note, coalesceKey, wokenBy });
}
