import { TelegramError } from '../api/telegram-error.ts';
import { pause } from '../polling/pause.ts';
import type { TelegramBridge } from '../telegram-bridge.ts';
import { sendPiece } from './send-piece.ts';

/** Sends one line's pieces, and keeps why they did not arrive as the bridge's error. */
export async function deliverPieces(telegram: TelegramBridge, id: string, pieces: readonly string[]): Promise<void> {
  const { services, api, store, states, signal } = telegram;
  const target = () => {
    const token = telegram.streams.of(id)?.token;
    const chatId = store.get(id)?.externalChatId;
    return token && chatId && !signal.aborted ? { token, chatId } : undefined;
  };
  const send = async (piece: string) => {
    const to = target();
    if (to) await api.sendMessage(to.token, to.chatId, piece, signal);
  };
  try {
    for (const piece of pieces) {
      await sendPiece(piece, { send, move: (chatId) => states.move(id, chatId), sleep: pause, signal });
    }
    if (target()) states.sent(id);
  } catch (error) {
    if (signal.aborted) return;
    if (!(error instanceof TelegramError)) throw error;
    services.log.warn('telegram send failed', { bridgeId: id, kind: error.kind, detail: error.detail });
    if (target()) states.sent(id, sendErrorText(error));
  }
}

function sendErrorText({ kind, message }: TelegramError): string {
  return kind === 'chat'
    ? 'Telegram refused messages for this chat. Check the chat id and that the bot is a member.'
    : `A message could not be sent. ${message}`;
}
