import type { MessageMeta } from '../../../../common/records/message.ts';
import { postNote } from '../../../org/chats/lines/post-status-line.ts';
import { publishMessage } from '../../../org/chats/lines/publish-line.ts';
import type { Services } from '../../../services.ts';
import type { TelegramBridge } from '../telegram-bridge.ts';
import { deliverPieces } from './deliver-pieces.ts';
import { telegramPieces } from './telegram-text.ts';
import type { UnsentLines } from './unsent-lines.ts';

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
