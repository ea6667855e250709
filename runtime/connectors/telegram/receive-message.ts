import { isPrivateTelegramChat } from '../../../common/bridges/telegram-forms.ts';
import { passedOnId } from '../../../common/chats/external-ids.ts';
import { errorText } from '../../../common/errors.ts';
import { humanId, systemId } from '../../../common/ids.ts';
import { pcTroubleBehind } from '../../../common/pc-trouble.ts';
import type { Bridge } from '../../../common/records/bridge.ts';
import { isOwnersOwn, type MessageMeta } from '../../../common/records/message.ts';
import { findSecrets } from '../../../common/redaction/find-secrets.ts';
import { maskSecretPatterns } from '../../../common/redaction/mask-secret-patterns.ts';
import { unturned } from '../../../common/text/unturned.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { guarded } from '../../../machine/log/log.ts';
import { storeFoundSecrets } from '../../security/secrets/capture/store-found-secrets.ts';
import type { Services } from '../../services.ts';
import type { TelegramMessage, TelegramSender } from './api/read-update.ts';
import { isLinkCommand } from './owner-link-codes.ts';
import type { TelegramBridge } from './telegram-bridge.ts';
import { ownerName } from './telegram-text.ts';

const linesLookedAt = 20;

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
    try {
      await take();
    } catch (error) {
      // Its reader waits with it, and asks for it again.
      if (pcTroubleBehind(error)) throw error;
      const fields = { bridgeId: bridge.id, error: errorText(error) };
      services.log.warn('telegram message could not be added to the chat', fields);
    }
    // Where somebody writes to the bot, it is let in.
    if (telegram.isHeldUp(bridge.id)) void telegram.sendAgain(bridge.id);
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

function isMessageFor({ externalChatId }: Bridge, { chat }: TelegramMessage): boolean {
  return externalChatId.startsWith('@')
    ? externalChatId.slice(1).toLowerCase() === chat.username?.toLowerCase()
    : externalChatId === chat.id;
}

/** Posts the message as the person or as an outside contact. One that was read before changes nothing. */
async function postMessage(services: Services, bridge: Bridge, message: TelegramMessage): Promise<void> {
  const { sender, text, chat, id: messageId } = message;
  if (!sender || !text) return;
  const { chats, db } = services;
  const { id, kind, conversationId } = bridge;
  const isOwner = isOwnersMessage(bridge, sender);
  const body = isOwner ? await withKeysInVault(services, text, conversationId) : text;
  const from = { id, kind, chatId: chat.id, messageId };
  db.tx(() => {
    const authorId = isOwner ? humanId : telegramMember(chats, conversationId, sender);
    if (!authorId) return;
    chats.send({
      conversationId,
      authorId,
      authorKind: isOwner ? 'human' : 'external',
      body,
      meta: isOwner
        ? { via: 'bridge', ...passedOn(services, conversationId, message), bridge: { ...from, owner: true } }
        : { via: 'bridge', bridge: { ...from, senderId: sender.key } },
      clientId: `tg:${id}:${chat.id}:${messageId}`,
    });
  });
}

/**
 * What somebody else wrote is theirs, whoever sends it. Right behind words of the owner's own it is only what these are
 * about, as a page or a mail would be.
 */
function passedOn({ chats, clock }: Services, chatId: string, { writer }: TelegramMessage): MessageMeta {
  if (writer === undefined) return {};
  const since = clock.now() - minuteMs;
  const lately = chats.messages(chatId, { limit: linesLookedAt });
  const hasOrder = lately.some((line) => line.kind === 'text' && line.createdAt >= since && isOwnersOwn(line));
  return { passedOn: true, ...(!hasOrder && { behind: [passedOnId(unturned(writer))] }) };
}

/** As with a line typed in the app, agents get the handles of the keys in it. Telegram gives the line only once. */
async function withKeysInVault(services: Services, text: string, chatId: string): Promise<string> {
  const { secrets, log } = services;
  const found = findSecrets(text);
  if (found.length === 0) return secrets.redact(text);
  try {
    const stored = await secrets.captures.run(() => storeFoundSecrets(services, text, found, chatId));
    return secrets.redact(stored.text);
  } catch (error) {
    log.warn('key in a telegram message not kept', { error: errorText(error) });
    return maskSecretPatterns(secrets.redact(text));
  }
}

/** A private chat has the id of the user whom the person gave. */
function isOwnersMessage({ ownerUserId, externalChatId }: Bridge, { userId }: TelegramSender): boolean {
  const owner = ownerUserId ?? (isPrivateTelegramChat(externalChatId) ? externalChatId : undefined);
  return owner !== undefined && userId === owner;
}

/** The sender's member id; they join with their first line. Nothing for one whom the person removed. */
function telegramMember(chats: Services['chats'], chatId: string, { key, name }: TelegramSender): string | undefined {
  const prefix = `ext:tg:${key}:`;
  const known = chats.conversationStore.members(chatId, true).filter(({ memberId }) => memberId.startsWith(prefix));
  if (known.length > 0) return known.find(({ leftAt }) => leftAt === undefined)?.memberId;
  const memberId = `${prefix}${name} (Telegram)`;
  chats.setMembers(chatId, { add: [memberId] }, systemId);
  return memberId;
}
