import { hasSeveralPeople } from '../../../common/calls/record-devices.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { CallRecord } from '../../../common/records/call.ts';
import type { Message } from '../../../common/records/message.ts';
import { splitWords } from '../../../common/text/fold-text.ts';
import { isEcho } from '../../../common/text/is-echo.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { NewLine } from '../../org/chats/lines/send-line.ts';
import type { Services } from '../../services.ts';
import { isThereNow } from '../hub/attendance.ts';
import { callAgentsOf, hasAgentsAtCompany } from '../words/voice-agent.ts';

type Needs = Pick<Services, 'agents' | 'chats' | 'pcs'>;

/** Somebody else is in the call, and hears what a person says there. While it only rings, nobody does. */
export function somebodyHears(services: Needs, chatId: string, record: CallRecord): boolean {
  if (hasSeveralPeople(record)) return true;
  const { attendance, pc } = record;
  if (attendance?.some(isThereNow)) return true;
  const { pcs } = services;
  const isHeldHere = pc === undefined || pcs.isThisPc(pc) || pcs.isOwnPc(pc);
  if (isHeldHere && hasAgentsAtCompany(services, chatId)) return true;
  // A call that has just begun, or that an older version holds.
  return attendance === undefined && callAgentsOf(services, chatId).length > 0;
}

/** What is said in a call stands in its chat, where those read it who have not come, or have declined. */
export function refuseUnheard(services: Needs & Pick<Services, 'calls'>, chatId: string, callId?: string): void {
  const { log } = services.calls;
  const record = log.record(chatId, callId ?? log.current?.(chatId)?.callId ?? '');
  // The last words of somebody may come when the others have left.
  const isSaid = record ? record.met || somebodyHears(services, chatId, record) : hasAgents(services, chatId);
  if (isSaid) return;
  throw new OstrelError('conflict', 'Nobody else is in the call yet, so nothing was sent.', { details: { callId } });
}

function hasAgents(services: Needs, chatId: string): boolean {
  return callAgentsOf(services, chatId).length > 0 || hasAgentsAtCompany(services, chatId);
}

const besideMs = 3 * secondMs;

/** Two devices of a person in one room hear the same words: what the first has sent counts, unless the other one heard more. */
export function heardBeside(
  { chats, clock }: Pick<Services, 'chats' | 'clock'>,
  { conversationId, authorId, body = '', attachments = [], meta }: NewLine,
): Message | undefined {
  const { id, participant } = meta?.call ?? {};
  const isBeside = (line: Message) =>
    line.authorId === authorId &&
    line.meta.call?.id === id &&
    line.meta.call?.participant !== participant &&
    // The clock of another PC may be some seconds ahead.
    line.createdAt > clock.now() - besideMs;
  const lately = attachments.length > 0 ? [] : chats.messages(conversationId, { limit: 5 });
  const saysMore = (line: Message) => splitWords(body).length > splitWords(line.body).length;
  return lately.findLast((line) => isBeside(line) && !saysMore(line) && isEcho(body, [line.body]));
}
