import { backoffDelay, backoffTable } from '../../../common/backoff.ts';
import type { Message, MessageMeta } from '../../../common/records/message.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { postNote } from '../../org/chats/lines/post-status-line.ts';
import { publishMessage } from '../../org/chats/lines/publish-line.ts';
import type { Services } from '../../services.ts';
import { TelegramError } from './api/telegram-error.ts';
import type { SendError } from './bridge-states.ts';
import type { TelegramBridge } from './telegram-bridge.ts';
import { type Pause, pause } from './telegram-poller.ts';
import { telegramPieces } from './telegram-text.ts';

const maxMoves = 5;
/** Half an hour and more: a text that Telegram can never take must not hold back the others for ever. */
const maxServerTries = 70;

/** Telegram has taken nothing, for a cause that has nothing to do with the text. */
const laterKinds: readonly TelegramError['kind'][] = ['chat', 'unauthorized', 'rate_limited'];

const namespace = 'telegram-unsent';

/**
 * Picks each line of the chats that goes out, once: when it is final for the first time. Lines are announced again
 * whenever they change, so only those whose writing was seen are awaited. A restart drops unfinished lines, but for those
 * that other PCs write.
 */
export class OutgoingLines {
  readonly #awaited: Set<string>;

  constructor(begun: readonly Message[]) {
    this.#awaited = new Set(begun.map(({ id }) => id));
  }

  created(line: Message): boolean {
    return this.#isFinished(line) && isMirrored(line);
  }

  updated(line: Message): boolean {
    return this.#awaited.has(line.id) && this.#isFinished(line) && isMirrored(line);
  }

  removed(id: string): void {
    this.#awaited.delete(id);
  }

  #isFinished({ id, state, meta: { call } }: Message): boolean {
    // Somebody may speak over a line of the free voice: the rest of it was never said.
    const isFinished = state !== 'streaming' && (call?.voice !== 'talker' || call.spoken === true);
    if (isFinished) this.#awaited.delete(id);
    else this.#awaited.add(id);
    return isFinished;
  }
}

/** What people and agents say in the app. What came over a bridge goes out over none. */
function isMirrored({ kind, state, silent, authorKind, meta, body, attachments }: Message): boolean {
  return (
    kind === 'text' &&
    state === 'final' &&
    !silent &&
    (authorKind === 'human' || authorKind === 'agent') &&
    meta.via !== 'bridge' &&
    (body.trim() !== '' || attachments.length > 0)
  );
}

interface UnsentLine {
  bridgeId: string;
  messageId: string;
  seq: number;
  /** The piece from which the sending goes on. */
  from: number;
}

/** The lines that the bridges have still to send, in their order. They outlast a restart; their words stay in the chat. */
export class UnsentLines {
  constructor(private readonly services: Pick<Services, 'kv' | 'clock'>) {}

  /** Those of all bridges, or of one. */
  list(bridgeId?: string): UnsentLine[] {
    const prefix = bridgeId === undefined ? undefined : `${bridgeId}|`;
    return this.services.kv.list<UnsentLine>(namespace, prefix).flatMap(({ value }) => value ?? []);
  }

  put(line: UnsentLine): void {
    this.services.kv.set(namespace, keyOf(line), line, this.services.clock.now());
  }

  remove(line: UnsentLine): void {
    this.services.kv.delete(namespace, keyOf(line));
  }

  forget(bridgeId: string): void {
    this.services.kv.deletePrefix(namespace, `${bridgeId}|`);
  }
}

function keyOf({ bridgeId, seq }: UnsentLine): string {
  return `${bridgeId}|${String(seq).padStart(12, '0')}`;
}

/**
 * Sends what the bridge still owes Telegram, the oldest line first. Where Telegram takes nothing until somebody has done
 * something, all of it waits, marked in the chat.
 */
export async function sendUnsent(telegram: TelegramBridge, unsent: UnsentLines, bridgeId: string): Promise<void> {
  const { services, store } = telegram;
  let hadWaited = false;
  for (const line of unsent.list(bridgeId)) {
    const message = () => services.chats.message(line.messageId);
    // One that was deleted while it waited is not sent, and one that was changed goes out as it is now.
    const pieces = () => [message() ?? []].flat().flatMap((now) => telegramPieces(services, now).slice(line.from));
    const goOnFrom = (index: number) => {
      if (store.get(bridgeId)) unsent.put({ ...line, from: line.from + index });
    };
    const outcome = await deliverPieces(telegram, bridgeId, pieces, goOnFrom);
    if (outcome === 'stopped') return;
    if (outcome === 'waits') {
      holdBack(telegram, unsent, bridgeId);
      return;
    }
    unsent.remove(line);
    hadWaited ||= message()?.meta.unsent === 'waits';
    if (outcome === 'refused') {
      mark(services, line.messageId, 'refused');
      tell(telegram, bridgeId, `Telegram did not take message #${line.seq}, so nobody reads it there.`);
    } else if (!unsent.list().some(({ messageId }) => messageId === line.messageId)) {
      mark(services, line.messageId, undefined);
    }
  }
  if (hadWaited) tell(telegram, bridgeId, 'Telegram has now what had waited here.');
}

function holdBack(telegram: TelegramBridge, unsent: UnsentLines, bridgeId: string): void {
  const { services, store } = telegram;
  const lines = unsent.list(bridgeId);
  const isKnown = lines.some(({ messageId }) => services.chats.message(messageId)?.meta.unsent === 'waits');
  for (const { messageId } of lines) mark(services, messageId, 'waits');
  const { error = 'It is not connected.' } = store.get(bridgeId) ?? {};
  if (!isKnown) {
    tell(telegram, bridgeId, `What is said here does not reach Telegram now, and goes there once it can. ${error}`);
  }
}

function tell({ services, store }: TelegramBridge, bridgeId: string, text: string): void {
  const bridge = store.get(bridgeId);
  if (bridge) postNote(services, bridge.conversationId, text);
}

function mark(services: Services, messageId: string, unsent: MessageMeta['unsent']): void {
  const line = services.chats.messageStore.get(messageId);
  if (!line || line.meta.unsent === unsent) return;
  const { unsent: _, ...meta } = line.meta;
  const marked = { ...line, meta: unsent ? { ...meta, unsent } : meta };
  services.chats.messageStore.update(marked);
  publishMessage(services, marked, 'message.updated');
}

/** "waits": Telegram takes it once somebody has changed something. "stopped": the shutdown came first. */
type Outcome = 'sent' | 'refused' | 'waits' | 'stopped';

/**
 * Sends one line's pieces, which are read again before each try, and keeps why they did not arrive as the bridge's error. `goOnFrom` hears from which piece on
 * they are to be sent later: not from one that may have arrived.
 */
export async function deliverPieces(
  telegram: TelegramBridge,
  id: string,
  pieces: () => readonly string[],
  goOnFrom: (index: number) => void = () => {},
): Promise<Outcome> {
  const { services, api, store, states, streams, signal } = telegram;
  const target = () => {
    const token = streams.of(id)?.token;
    const chatId = store.get(id)?.externalChatId;
    return token && chatId && !signal.aborted ? { token, chatId } : undefined;
  };
  const send = async (piece: string) => {
    const to = target();
    if (to) await api.sendMessage(to.token, to.chatId, piece, signal);
  };
  if (pieces().length > 0 && store.get(id) && !streams.of(id)) return 'waits';
  let at = 0;
  try {
    for (let index = 0; index < pieces().length; index++) {
      at = index;
      const sendNow = async () => {
        signal.throwIfAborted();
        const piece = pieces()[index];
        if (piece === undefined) return;
        goOnFrom(index + 1);
        await send(piece);
      };
      const waits = (error: TelegramError) => {
        goOnFrom(index);
        if (target()) states.sent(id, sendError(error));
      };
      await sendPiece({ send: sendNow, move: (chatId) => states.move(id, chatId), waits, sleep: pause, signal });
    }
    if (target()) states.sent(id);
  } catch (error) {
    if (signal.aborted) return 'stopped';
    if (!(error instanceof TelegramError)) throw error;
    services.log.warn('telegram send failed', { bridgeId: id, kind: error.kind, detail: error.detail });
    if (target()) states.sent(id, sendError(error));
    if (store.get(id) && laterKinds.includes(error.kind)) {
      goOnFrom(at);
      return 'waits';
    }
    // After a broken connection it may have arrived.
    if (error.kind !== 'network') return 'refused';
  }
  return signal.aborted ? 'stopped' : 'sent';
}

/**
 * Whether the bot reaches its chat, and where that is now, before a line goes there in vain. Any other failure says nothing of
 * the chat.
 */
export async function checkChat({ api, store, states, streams, signal }: TelegramBridge, id: string): Promise<void> {
  const token = streams.of(id)?.token;
  const chatId = store.get(id)?.externalChatId;
  if (!token || !chatId) return;
  try {
    await api.getChat(token, chatId, signal);
    if (store.get(id)) states.sent(id);
  } catch (error) {
    if (signal.aborted) return;
    if (!(error instanceof TelegramError)) throw error;
    if (error.migrateTo) states.move(id, error.migrateTo);
    else if (error.kind === 'chat' && store.get(id)) states.sent(id, sendError(error));
  }
}

function sendError({ kind, message }: TelegramError): SendError {
  const isRefused = kind === 'chat';
  const text = isRefused
    ? 'Telegram refused messages for this chat. Check the chat id and that the bot is a member.'
    : `A message could not be sent. ${message}`;
  return { text, isRefused };
}

interface Sending {
  /** What there is to say now, to the chat where it is now. */
  send(): Promise<void>;
  /** The group has another id from now on. */
  move(chatId: string): void;
  /** Nothing can be sent for now. */
  waits(error: TelegramError): void;
  sleep: Pause;
  signal: AbortSignal;
}

/** Tries again only where Telegram says that it took nothing, so that no text arrives twice. */
async function sendPiece({ send, move, waits, sleep, signal }: Sending): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return await send();
    } catch (error) {
      if (!(error instanceof TelegramError)) throw error;
      if (error.isLater && (error.kind === 'network' || tries < maxServerTries)) {
        waits(error);
        await sleep(backoffDelay(tries, backoffTable.link), signal);
      } else if (error.kind === 'rate_limited' && tries < maxServerTries) {
        await sleep(error.retryAfterMs ?? secondMs, signal);
      } else if (error.migrateTo && tries < maxMoves) move(error.migrateTo);
      else throw error;
      signal.throwIfAborted();
    }
  }
}
