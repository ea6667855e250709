import { blockId } from '../../../common/blocks/block.ts';
import { isAskBlock } from '../../../common/blocks/catalog/block-catalog.ts';
import { uiLimits } from '../../../common/blocks/limits.ts';
import { appBlocks, uiBlockAt } from '../../../common/blocks/message/message-blocks.ts';
import { maxBodyLength } from '../../../common/chats/line-limits.ts';
import { OstrelError, throwNotFound } from '../../../common/errors.ts';
import { rejectOversizedParam, rejectParam } from '../../../common/fields/params.ts';
import { blockMethods } from '../../../common/methods/blocks.ts';
import type { Message } from '../../../common/records/message.ts';
import { maskSecretPatterns } from '../../../common/redaction/mask-secret-patterns.ts';
import { fnvKey } from '../../../common/text/fnv.ts';
import type { Clock } from '../../../common/time/clock.ts';
import { hourMs, minuteMs, secondMs } from '../../../common/time/durations.ts';
import { handBackFile } from '../../org/chats/files/hand-back-file.ts';
import { blockStateNamespace } from '../../org/chats/stores/chat-dependents.ts';
import { MessageStore } from '../../org/chats/stores/message-store.ts';
import { withAnswerSecrets } from '../../security/answer-secrets.ts';
import type { Services } from '../../services.ts';
import { photosOfAnswer } from '../../tasks/asks/answer-ask.ts';
import { blockKeyOf, blockTodo } from '../../tasks/asks/block-todo.ts';
import { answerInLine } from '../../tasks/asks/standing-answer.ts';
import { wordsOfLine } from '../../turns/input/words-of.ts';
import { colleagueChatAccess, readsTime } from '../../visibility/chat-access.ts';
import { isLiveAgentId } from '../../visibility/member-ids.ts';
import { joinedWords, lastingWords, wordsFor } from '../../visibility/whose-words.ts';
import { chatCallerOf } from '../callers/chat-caller.ts';
import { personOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';
import { getAppHtml, getSandboxDoc, getSandboxUrl, requireAppHtml } from './app-frames.ts';

const readOrStoreBlockState: Handler<'blocks.state'> = ({ messageId, blockIndex, state, age = 0 }, { services }) => {
  const key = `${messageId}:${blockIndex}`;
  if (state === undefined) {
    return { state: services.kv.get(blockStateNamespace, key) ?? doneStateOf(services, messageId, blockIndex) };
  }
  rejectOversizedParam('state', state, uiLimits.appMessageBytes);
  const at = services.clock.now() - age;
  const newer = services.kv.list(blockStateNamespace, key).find((one) => one.key === key && one.updatedAt > at);
  if (!newer) services.kv.set(blockStateNamespace, key, state, at);
  services.bus.emit('block.state', { messageId, blockIndex });
  return { state: newer ? newer.value : state };
};

const answerBlock: Handler<'blocks.answer'> = async (params, context) => {
  const { services, secure, scope } = context;
  const { messageId, blockIndex, answer: given, clientId, doneCount, wording, pasted } = params;
  const block = { messageId, blockIndex };
  services.chats.requireMessage(messageId);
  const photos = await photosOfAnswer(services, { ...block, answer: given });
  const todo = await withAnswerSecrets(services, block, given, { secure, scope }, (answer) =>
    services.tasks.answer({
      ...block,
      answer,
      by: personOfCall(context),
      clientId,
      doneCount,
      wording,
      pasted,
      photos,
    }),
  );
  return todo ? { ok: true, taskId: todo.id } : { ok: true };
};

const handBackAppFile: Handler<'blocks.file'> = (params, { services }) => handBackFile(services, { ...params });
const maxLines = 100;

const listApps: Handler<'blocks.apps'> = (_, { services }) =>
  new MessageStore(services.db).withApps(maxLines).flatMap(({ id, conversationId, authorId, createdAt, body }) =>
    appBlocks(body).map(({ index, attrs: { title } }) => ({
      messageId: id,
      blockIndex: index,
      conversationId,
      title,
      authorId,
      createdAt,
    })),
  );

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

const sendAppEvent: Handler<'blocks.event'> = ({ messageId, blockIndex, name, data }, context) => {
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

export const registerBlocksRpc = registrar(blockMethods, {
  'blocks.answer': { agent: 'open', run: answerBlock },
  'blocks.state': { agent: 'open', run: readOrStoreBlockState },
  'blocks.apps': { agent: 'open', run: listApps },
  'blocks.appHtml': { agent: 'open', run: getAppHtml },
  'blocks.sandboxUrl': { agent: 'open', run: getSandboxUrl },
  'blocks.sandboxDoc': { agent: 'open', run: getSandboxDoc },
  'blocks.event': { agent: 'open', colleague: 'member', run: sendAppEvent },
  'blocks.file': { agent: 'open', run: handBackAppFile },
});

/** An ask that was answered elsewhere, or whose to-do was finished there, shows as answered in its chat too. */
function doneStateOf(services: Services, messageId: string, index: number): { answered: true; summary: string } | null {
  const line = services.chats.message(messageId);
  const block = line && uiBlockAt(line.body, index);
  if (!block || !isAskBlock(block)) return null;
  const todo = blockTodo(services, messageId, index);
  if (!todo) {
    const answer = answerInLine(services, line, block, blockKeyOf(block, `${messageId}:${index}`));
    return answer ? { answered: true, ...answer } : null;
  }
  if (todo.status === 'dropped') return { answered: true, summary: 'Dropped' };
  return todo.status === 'done' ? { answered: true, summary: todo.result?.summary || 'Done' } : null;
}
