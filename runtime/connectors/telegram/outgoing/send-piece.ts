import { secondMs } from '../../../../common/time/durations.ts';
import { TelegramError } from '../api/telegram-error.ts';
import type { Pause } from '../polling/pause.ts';

const maxTries = 5;

interface Sending {
  /** Sends to the chat where it is now. */
  send(piece: string): Promise<void>;
  /** The group has another id from now on. */
  move(chatId: string): void;
  sleep: Pause;
  signal: AbortSignal;
}

/** Tries again only where Telegram says that it took nothing, so that no text arrives twice. */
export async function sendPiece(piece: string, { send, move, sleep, signal }: Sending): Promise<void> {
  for (let tries = 1; ; tries++) {
    try {
      return await send(piece);
    } catch (error) {
      if (!(error instanceof TelegramError) || tries === maxTries) throw error;
      if (error.migrateTo) move(error.migrateTo);
      else if (error.kind === 'rate_limited') await sleep(error.retryAfterMs ?? secondMs, signal);
      else throw error;
      signal.throwIfAborted();
    }
  }
}
