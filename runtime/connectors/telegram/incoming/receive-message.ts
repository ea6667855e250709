import { guarded, guardedAsync } from '../../../../machine/log/log.ts';
import type { TelegramMessage } from '../api/read-update.ts';
import { ownerName } from '../outgoing/telegram-text.ts';
import type { TelegramBridge } from '../telegram-bridge.ts';
import { isLinkCommand } from './owner-link-codes.ts';
import { isMessageFor, postMessage } from './post-message.ts';

/** Takes a message to those of the bot's bridges that it is meant for. */
export async function receiveMessage(
  telegram: TelegramBridge,
  message: TelegramMessage,
  bridgeIds: Iterable<string>,
): Promise<void> {
  const { services, store, states } = telegram;
  const { migrateTo } = message;
  const bridges = [...bridgeIds].flatMap((id) => store.get(id) ?? []).filter((bridge) => isMessageFor(bridge, message));
  if (!migrateTo && isLinkCommand(message.text)) {
    const ids = bridges.map(({ id }) => id);
    guarded(services.log, 'telegram owner account not linked', () => linkSender(telegram, message, ids));
    return;
  }
  for (const bridge of bridges) {
    const take = () => (migrateTo ? states.move(bridge.id, migrateTo) : postMessage(services, bridge, message));
    await guardedAsync(services.log, 'telegram message could not be added to the chat', take, { bridgeId: bridge.id });
    // Where somebody writes to the bot, it is let in.
    telegram.sendAgain(bridge.id);
  }
}

/** Only an account of its own can be the person's, not somebody who writes in the name of a chat. */
function linkSender(telegram: TelegramBridge, { text, sender }: TelegramMessage, bridgeIds: string[]): void {
  const { services, store, states, codes } = telegram;
  const bridgeId = codes.take(text, bridgeIds);
  if (!bridgeId || !sender?.userId) return;
  const now = services.clock.now();
  const bridge = store.setOwner(bridgeId, { userId: sender.userId, name: sender.name, linkedAt: now }, now);
  if (!bridge) return;
  services.log.info('telegram owner account linked', { bridgeId });
  states.announce(bridge);
  telegram.send(bridgeId, [`Linked. Messages you write in this chat now post as ${ownerName(services)} in the app.`]);
}
