import { OstrelError, throwBadRequest, throwUnavailable } from '../../../../common/errors.ts';
import type { TelegramSender, TelegramUpdate } from '../api/read-update.ts';
import { maxUpdates } from '../api/telegram-api.ts';
import { botIdOf } from '../polling/telegram-streams.ts';
import type { TelegramBridge } from '../telegram-bridge.ts';
import { type GivenToken, plainToken } from './bot-tokens.ts';

const nobodyText =
  'Nobody wrote to the bot yet: ask the person to open the bot in Telegram and send it "hi", then call this again.';
const severalText =
  'More than one person may have written to the bot, and whoever is linked speaks here as the person. Ask the person for the id of their own chat (@userinfobot in Telegram shows it) and give it as externalChatId.';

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
