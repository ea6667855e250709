import { asNumber, asObject, asObjects, asText, isGiven, type JsonObject } from '../../../../common/json.ts';
import { firstChars, oneLine } from '../../../../common/text/cut-text.ts';

export interface TelegramBot {
  isBot: boolean;
  username?: string;
}

export interface TelegramUpdate {
  id: number;
  /** Absent for an edited message. */
  message?: TelegramMessage;
}

export interface TelegramMessage {
  id: number;
  chat: { id: string; username?: string; isPrivate: boolean };
  /** Absent for a bot. */
  sender?: TelegramSender;
  /** What it says in the company's chat; empty for what is not posted. */
  text: string;
  /** Who wrote that, when the sender only passed it on or let another bot write it. */
  writer?: string;
  /** The group has become a supergroup with this id. */
  migrateTo?: string;
}

export interface TelegramSender {
  /** By it the sender is known again. */
  key: string;
  name: string;
  /** Absent for who writes in the name of a chat: a channel, or an administrator who stays unnamed. */
  userId?: string;
}

const maxNameChars = 40;

/** The first that a message carries names it. */
const mediaLabels = {
  photo: 'photo',
  video: 'video',
  animation: 'GIF',
  voice: 'voice message',
  video_note: 'video message',
  audio: 'audio',
  document: 'file',
  sticker: 'sticker',
  location: 'location',
  contact: 'contact',
  poll: 'poll',
};

export function readBot(result: unknown): TelegramBot {
  const { is_bot, username } = asObject(result);
  return { isBot: is_bot === true, username: /^\w{1,64}$/.exec(asText(username))?.[0] };
}

export function readUpdates(result: unknown): TelegramUpdate[] {
  return asObjects(result).flatMap(({ update_id, message, channel_post }) =>
    Number.isSafeInteger(update_id) ? { id: Number(update_id), message: readMessage(message ?? channel_post) } : [],
  );
}

function readMessage(value: unknown): TelegramMessage | undefined {
  const message = asObject(value);
  const chat = asObject(message.chat);
  const [id, chatId] = [asNumber(message.message_id), asNumber(chat.id)];
  if (id === undefined || chatId === undefined) return undefined;
  const movedTo = asNumber(message.migrate_to_chat_id);
  const sender = telegramSender(message);
  const writer = writerOf(message, sender);
  return {
    id,
    chat: { id: String(chatId), username: asText(chat.username) || undefined, isPrivate: chat.type === 'private' },
    sender,
    text: telegramText(message, writer),
    writer,
    migrateTo: movedTo === undefined ? undefined : String(movedTo),
  };
}

function telegramSender({ sender_chat, from, chat: postedIn }: JsonObject): TelegramSender | undefined {
  if (isGiven(sender_chat) || !isGiven(from)) {
    const chat = asObject(sender_chat ?? postedIn);
    return { key: `c${asNumber(chat.id) ?? ''}`, name: chatName(chat) };
  }
  const user = asObject(from);
  const userId = asNumber(user.id);
  if (user.is_bot === true || userId === undefined) return undefined;
  return { key: String(userId), name: userName(user), userId: String(userId) };
}

function userName({ first_name, last_name, username }: JsonObject): string {
  return cleanSenderName(`${asText(first_name)} ${asText(last_name)}`.trim() || asText(username));
}

function chatName({ title, username }: JsonObject): string {
  return cleanSenderName(asText(title) || asText(username));
}

/** The name becomes the last part of a member id, whose parts are split at colons. */
function cleanSenderName(name: string): string {
  const line = oneLine(name.replace(/[\p{Cc}:]/gu, ' '));
  return firstChars(line, maxNameChars).trim() || 'Telegram user';
}

/** Without their name, what somebody else wrote would read as the words of the person who passed it on. */
function telegramText(message: JsonObject, writer: string | undefined): string {
  const words = (asText(message.text) || asText(message.caption)).trim();
  const text = /^\/start(?:@\w+)?(?:\s|$)/.test(words) ? '' : words;
  const label = Object.entries(mediaLabels).find(([field]) => isGiven(message[field]))?.[1];
  const said = label ? `[${label}] ${text}`.trim() : text;
  return said && writer ? `[forwarded from ${writer.replace(/[[\]]/g, '')}] ${said}` : said;
}

function writerOf({ forward_origin, via_bot }: JsonObject, sender?: TelegramSender): string | undefined {
  if (!isGiven(forward_origin)) return isGiven(via_bot) ? userName(asObject(via_bot)) : undefined;
  const { sender_user, sender_user_name, sender_chat, chat } = asObject(forward_origin);
  const user = asObject(sender_user);
  if (sender?.userId !== undefined && String(user.id) === sender.userId) return undefined;
  const place = sender_chat ?? chat;
  return isGiven(place) ? chatName(asObject(place)) : userName({ first_name: sender_user_name, ...user });
}
