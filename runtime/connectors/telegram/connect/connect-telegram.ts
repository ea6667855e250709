import { telegramChatIdPattern } from '../../../../common/bridges/telegram-forms.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../../common/errors.ts';
import { rejectParam } from '../../../../common/fields/params.ts';
import { newId } from '../../../../common/ids.ts';
import { type Bridge, type BridgeView, bridgeView } from '../../../../common/records/bridge.ts';
import type { Log } from '../../../../machine/log/log.ts';
import type { TelegramBot } from '../api/read-update.ts';
import type { TelegramApi } from '../api/telegram-api.ts';
import { TelegramError } from '../api/telegram-error.ts';
import type { TelegramBridge } from '../telegram-bridge.ts';
import { type GivenToken, plainToken, storeBotToken } from './bot-tokens.ts';

export interface NewTelegramBridge extends GivenToken {
  conversationId: string;
  externalChatId: string;
}

export async function connectTelegram(telegram: TelegramBridge, given: NewTelegramBridge): Promise<BridgeView> {
  const { services, api, store, states, signal } = telegram;
  const { secrets, clock, log } = services;
  const { conversationId } = given;
  const externalChatId = given.externalChatId.trim();
  checkFree(telegram, conversationId, externalChatId);
  if (!telegramChatIdPattern.test(externalChatId)) {
    rejectParam('externalChatId', 'a Telegram chat id or @channel name');
  }

  const token = await plainToken(secrets, given, api.host);
  const bot = await checkBotToken(api, token, signal, log);
  const secretId = given.secretId ?? (await storeBotToken(secrets, token, bot, api.host));
  // A stored bridge of the same bot knows where reading goes on.
  await telegram.resumed;
  // The checks took time.
  checkFree(telegram, conversationId, externalChatId);

  const now = clock.now();
  const id = newId('br', now);
  const where = { kind: telegram.kind, conversationId, externalChatId, secretId };
  const bridge = { id, ...where, status: 'connecting', createdAt: now, updatedAt: now };
  store.insert(bridge);
  telegram.markChat(conversationId);
  states.announce(bridge);
  telegram.track(id, token);
  // A renewed token ends the old one, which another secret of the bot's may still hold at the next start.
  store.setSecret(telegram.streams.of(id)?.bridges ?? [], secretId);
  return bridgeView(telegram.require(id));
}

function checkFree({ services, store, kind, signal }: TelegramBridge, conversationId: string, chatId: string): void {
  services.chats.require(conversationId);
  if (signal.aborted) throwUnavailable('Chat bridges are shutting down.');
  const isThatChat = (bridge: Bridge) =>
    bridge.kind === kind && bridge.externalChatId.toLowerCase() === chatId.toLowerCase();
  if (store.list(conversationId).some(isThatChat)) {
    throw new OstrelError('conflict', 'This chat is already linked to that Telegram chat.');
  }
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
