import { backoffDelay, backoffTable } from '../../../../common/backoff.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { TelegramError } from '../api/telegram-error.ts';
import type { SendError } from '../bridge-states.ts';
import { type Pause, pause } from '../polling/pause.ts';
import type { TelegramBridge } from '../telegram-bridge.ts';

const maxMoves = 5;
/** Half an hour and more: a text that Telegram can never take must not hold back the others for ever. */
const maxServerTries = 70;

/** Telegram has taken nothing, for a cause that has nothing to do with the text. */
const laterKinds: readonly TelegramError['kind'][] = ['chat', 'unauthorized', 'rate_limited'];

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

function sendError({ kind, message }: TelegramError): SendError {
  const isRefused = kind === 'chat';
  const text = isRefused
    ? 'Telegram refused messages for this chat. Check the chat id and that the bot is a member.'
    : `A message could not be sent. ${message}`;
  return { text, isRefused };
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
