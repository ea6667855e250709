import { OstrelError, throwBadRequest, throwUnavailable } from '../../../../common/errors.ts';
import type { Log } from '../../../../machine/log/log.ts';
import type { TelegramBot } from '../api/read-update.ts';
import type { TelegramApi } from '../api/telegram-api.ts';
import { TelegramError } from '../api/telegram-error.ts';

/** The bot behind the token, from Telegram itself. */
export async function checkBotToken(
  api: TelegramApi,
  token: string,
  signal: AbortSignal,
  log: Log,
): Promise<TelegramBot> {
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
