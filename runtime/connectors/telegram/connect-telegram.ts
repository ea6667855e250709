import { botTokenPattern, telegramChatIdPattern } from '../../../common/bridges/telegram-forms.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { newId, systemId } from '../../../common/ids.ts';
import { type Bridge, type BridgeView, bridgeView } from '../../../common/records/bridge.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import type { Log } from '../../../machine/log/log.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
import type { TelegramBot, TelegramSender, TelegramUpdate } from './api/read-update.ts';
import { maxUpdates, type TelegramApi } from './api/telegram-api.ts';
import { TelegramError } from './api/telegram-error.ts';
import type { TelegramBridge } from './telegram-bridge.ts';
import { botIdOf } from './telegram-streams.ts';

const checkWaitMs = 5 * secondMs;
const nobodyText =
  'Nobody wrote to the bot yet: ask the person to open the bot in Telegram and send it "hi", then call this again.';
const severalText =
  'More than one person may have written to the bot, and whoever is linked speaks here as the person. Ask the person for the id of their own chat (@userinfobot in Telegram shows it) and give it as externalChatId.';

export interface NewTelegramBridge extends GivenToken {
  conversationId: string;
  externalChatId: string;
}

/** A bridge that stopped until somebody acts is connected again by this: it keeps what waits to go out. */
export async function connectTelegram(telegram: TelegramBridge, given: NewTelegramBridge): Promise<BridgeView> {
  const { services, api, store, states, signal } = telegram;
  const { secrets, clock, log } = services;
  const { conversationId } = given;
  const externalChatId = given.externalChatId.trim();
  findStopped(telegram, conversationId, externalChatId);
  if (!telegramChatIdPattern.test(externalChatId)) {
    rejectParam('externalChatId', 'a Telegram chat id or @channel name');
  }

  const token = await plainToken(secrets, given, api.host);
  const bot = await checkBotToken(api, token, signal, log);
  const secretId = given.secretId ?? (await storeBotToken(secrets, token, bot, api.host));
  // A stored bridge of the same bot knows where reading goes on.
  await telegram.resumed;
  // The checks took time.
  const stopped = findStopped(telegram, conversationId, externalChatId);
  const id = stopped?.id ?? newId('br', clock.now());
  if (stopped) states.sent(id);
  else {
    const now = clock.now();
    const where = { kind: telegram.kind, conversationId, externalChatId, secretId };
    const bridge = { id, ...where, status: 'connecting', createdAt: now, updatedAt: now };
    store.insert(bridge);
    telegram.markChat(conversationId);
    states.announce(bridge);
  }
  // Where no bot is known any more, this may be another one, which counts its updates anew.
  const tried = telegram.track(id, token);
  // A renewed token ends the old one, which another secret of the bot's may still hold at the next start.
  store.setSecret(telegram.streams.of(id)?.bridges ?? [], secretId);
  await waitAtMost(checkWaitMs, tried);
  return bridgeView(telegram.require(id));
}

/** The two chats' own bridge, where it works no more. One that does is not connected twice. */
function findStopped(
  { services, store, states, kind, signal }: TelegramBridge,
  conversationId: string,
  chatId: string,
): Bridge | undefined {
  services.chats.require(conversationId);
  if (signal.aborted) throwUnavailable('Chat bridges are shutting down.');
  const isThatChat = (bridge: Bridge) =>
    bridge.kind === kind && bridge.externalChatId.toLowerCase() === chatId.toLowerCase();
  const known = store.list(conversationId).find(isThatChat);
  if (known && !states.needsPerson(known.id))
    throw new OstrelError('conflict', 'This chat is already linked to that Telegram chat.');
  return known;
}

/** The bot behind the token, from Telegram itself. */
async function checkBotToken(api: TelegramApi, token: string, signal: AbortSignal, log: Log): Promise<TelegramBot> {
  const bot = await api.getMe(token, signal).catch((error: unknown) => {
    if (!(error instanceof TelegramError)) throwUnavailable('Telegram could not be reached.');
    const { kind, detail, message } = error;
    log.warn('telegram token check failed', { kind, detail });
    if (kind === 'unauthorized') throwBadRequest(message, { param: 'botToken' });
    throw new OstrelError('unavailable', message);
  });
  if (!bot.isBot) throwBadRequest('This token does not belong to a Telegram bot.', { param: 'botToken' });
  return bot;
}

/** A bot's token: the secret that holds it, or else the token itself. */
export interface GivenToken {
  secretId?: string;
  botToken?: string;
}

/** Only what has a token's form goes to Telegram: a handle could name any secret. */
export async function plainToken(
  secrets: SecretVault,
  { secretId, botToken = '' }: GivenToken,
  host: string,
): Promise<string> {
  const token = (secretId ? await secrets.use(secretId, systemId, host) : botToken).trim();
  return botTokenPattern.test(token) ? token : rejectParam(secretId ? 'secretId' : 'botToken', 'a Telegram bot token');
}

/** Keeps the token in the vault, in place of an older one of the same bot. Gives the secret's id. */
async function storeBotToken(
  secrets: SecretVault,
  token: string,
  { username }: TelegramBot,
  host: string,
): Promise<string> {
  const label = `Telegram bot ${username ? `@${username}` : botIdOf(token)}`;
  const known = secrets.list().find((secret) => secret.label === label && secret.kind === 'token' && !secret.group);
  const { id } = await secrets.save({ id: known?.id, label, kind: 'token', value: token, source: host });
  return id;
}

/** What was written to a bot that is not connected yet. Telegram keeps it. */
export async function waitingUpdates(telegram: TelegramBridge, given: GivenToken): Promise<TelegramUpdate[]> {
  const { services, api, streams, signal } = telegram;
  const token = await plainToken(services.secrets, given, api.host);
  // Telegram gives each update to one reader only.
  if (streams.has(botIdOf(token))) throwUnavailable('A connected chat reads them already.');
  return api.getUpdates(token, { timeout: 0 }, signal);
}

/** Refuses to choose between several. Telegram gives the oldest updates first: behind a full answer may be more people. */
export function onlyPrivateWriter(updates: readonly TelegramUpdate[]): TelegramSender {
  const writers = updates.flatMap(({ message }) =>
    message?.chat.isPrivate && message.sender?.userId ? message.sender : [],
  );
  const newest = writers.at(-1);
  const areSeveral = updates.length >= maxUpdates || writers.some(({ userId }) => userId !== newest?.userId);
  return areSeveral ? throwBadRequest(severalText) : (newest ?? throwBadRequest(nobodyText));
}

/** What the account calls itself, when it wrote to the bot and nobody has read that yet. */
export async function writerName(telegram: TelegramBridge, given: GivenToken, userId: string) {
  const updates = await waitingUpdates(telegram, given).catch((error: unknown) => {
    if (error instanceof OstrelError && error.code === 'bad_request') throw error;
    return [];
  });
  return updates.findLast(({ message }) => message?.sender?.userId === userId)?.message?.sender?.name;
}
