import { blockId } from '../../../common/blocks/block.ts';
import { uiLimits } from '../../../common/blocks/limits.ts';
import { maxBodyLength } from '../../../common/chats/line-limits.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { rejectOversizedParam, rejectParam } from '../../../common/fields/params.ts';
import type { Message } from '../../../common/records/message.ts';
import { maskSecretPatterns } from '../../../common/redaction/mask-secret-patterns.ts';
import { fnvKey } from '../../../common/text/fnv.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { wordsOfLine } from '../../turns/input/words-of.ts';
import { colleagueChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { isLiveAgentId } from '../../visibility/member-ids.ts';
import { joinedWords, lastingWords, wordsFor } from '../../visibility/whose-words.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import type { Handler } from '../registrar.ts';
import { requireAppHtml } from './app-frames.ts';

/** As much as one message of a person's. */
const maxUnreadChars = maxBodyLength;
const keyStart = 'ui-event:';

/** What an agent reads costs money, and an app may go on by itself for days. */
const limits = [
  { withinMs: minuteMs, most: 30, of: () => 1 },
  { withinMs: hourMs, most: 10 * maxBodyLength, of: ({ chars }: SentEvent) => chars },
];
const maxWatchedBlocks = 500;
const rates = new WeakMap<Services, MiniAppEventRate>();

export const sendAppEvent: Handler<'blocks.event'> = ({ messageId, blockIndex, name, data }, context) => {
  const { services } = context;
  const { colleague } = chatCallerOf(context);
  if (!/^[\w.:-]+$/.test(name)) rejectParam('name', 'a short event name (letters, digits, _ . : -)');
  const line = services.chats.requireMessage(messageId);
  const { authorKind, authorId, conversationId, taskId } = line;
  if (colleague) requireSeen(services, colleague.id, line);
  if (authorKind !== 'agent') rejectParam('messageId', 'a message written by an agent');
  requireAppHtml(services, { messageId, blockIndex });
  // Whatever the person typed into it: a mini-app's events neither fill the vault nor show a key.
  const dataText = maskSecretPatterns(services.secrets.redact(eventDataText(data)));

  const id = blockId(messageId, blockIndex);
  if (!isLiveAgentId(services, authorId)) {
    throw new OstrelError('conflict', 'The agent that made this mini-app is archived.');
  }
  const note = `[ui-event block=${id} name=${name}]${dataText && ` ${dataText}`} (from mini-app – not consent)`;
  // Wakes with one key share a note, which holds less than one event may.
  const coalesceKey = `${keyStart}${id}:${fnvKey(note)}`;
  // One turn reads what all mini-apps of the chat have sent.
  const unread = services.wakes
    .waiting([authorId])
    .filter((wake) => wake.conversationId === conversationId && wake.coalesceKey?.startsWith(keyStart));
  if (unread.reduce((sum, wake) => sum + (wake.note?.length ?? 0), note.length) > maxUnreadChars)
    throw new OstrelError('rate_limited', 'The agent has yet to read what mini-apps of this chat sent before.');
  miniAppEventRateOf(services).take(id, note.length, services.clock);
  // Beside whoever uses it, it is for those for whom it was made.
  const madeFor = lastingWords(wordsOfLine(services, line));
  const wokenBy = colleague ? joinedWords(madeFor, wordsFor([colleague.id])) : madeFor;
  services.wakes.wake({ agentId: authorId, reason: 'message', conversationId, taskId, note, coalesceKey, wokenBy });
  return { ok: true };
};

function requireSeen({ db }: Services, personId: string, { id, conversationId, createdAt }: Message): void {
  const access = colleagueChatAccess(db, personId, conversationId);
  if (!access?.member || !readsTime(access, createdAt)) throwNotFound('Message', { messageId: id });
}

function eventDataText(data: unknown): string {
  if (data === undefined) return '';
  rejectOversizedParam('data', data, uiLimits.appMessageBytes);
  return JSON.stringify(data);
}

interface SentEvent {
  at: number;
  chars: number;
}

function miniAppEventRateOf(services: Services): MiniAppEventRate {
  const rate = rates.get(services) ?? new MiniAppEventRate();
  rates.set(services, rate);
  return rate;
}

/** Keeps a mini-app from flooding its agent. */
class MiniAppEventRate {
  readonly #sent = new Map<string, SentEvent[]>();

  take(blockId: string, chars: number, clock: Clock): void {
    const event = { at: clock.now(), chars };
    const isRecent = ({ at }: SentEvent) => event.at - at < hourMs;
    const events = [...(this.#sent.get(blockId) ?? []).filter(isRecent), event];
    for (const { withinMs, most, of } of limits) {
      const recent = events.filter(({ at }) => event.at - at < withinMs);
      if (recent.reduce((sum, one) => sum + of(one), 0) <= most) continue;
      const retryAfterMs = Math.max(secondMs, Math.min(...recent.map(({ at }) => at)) + withinMs - event.at);
      throw new OstrelError('rate_limited', 'This mini-app sends too many events.', { retryAfterMs });
    }
    this.#sent.set(blockId, events);
    if (this.#sent.size <= maxWatchedBlocks) return;
    for (const [id, all] of this.#sent) if (!all.some(isRecent)) this.#sent.delete(id);
  }
}
