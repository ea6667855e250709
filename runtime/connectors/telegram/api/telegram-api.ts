import { errorText, systemErrorCode } from '../../../../common/errors.ts';
import { asObject, type JsonObject, tryParseJson } from '../../../../common/json.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { withoutEnd } from '../../../../common/text/without-end.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { timeLimit } from '../../../../common/time/time-limit.ts';
import { bodyWithin } from '../../../net/outgoing/bytes-within.ts';
import { mayHaveBeenSent } from '../../../net/outgoing/may-have-been-sent.ts';
import type { ModelFetch } from '../../../net/outgoing/stream-fetch.ts';
import { readBot, readUpdates, type TelegramBot, type TelegramUpdate } from './read-update.ts';
import { maskBotToken, TelegramError, telegramErrorOf } from './telegram-error.ts';

/** The most that a hundred updates can come to, and then some. */
const maxAnswerBytes = 32 * mebibyte;

/** How many updates Telegram gives at once. */
export const maxUpdates = 100;

interface Call {
  method: string;
  params: JsonObject;
  timeoutMs: number;
  signal: AbortSignal;
}

/** The Bot API. Every failure is a `TelegramError` without the token, or the reason for which the caller gave up. */
export class TelegramApi {
  constructor(
    private readonly baseUrl: string,
    private readonly fetch: ModelFetch,
  ) {}

  /** Where the bots' tokens go. */
  get host(): string {
    return new URL(this.baseUrl).host;
  }

  async getMe(token: string, signal: AbortSignal): Promise<TelegramBot> {
    return readBot(await this.#call(token, { method: 'getMe', params: {}, timeoutMs: 15 * secondMs, signal }));
  }

  /** Fails where the bot does not reach that chat. */
  async getChat(token: string, chatId: string, signal: AbortSignal): Promise<void> {
    await this.#call(token, { method: 'getChat', params: { chat_id: chatId }, timeoutMs: 15 * secondMs, signal });
  }

  /** Telegram forgets every update before `offset`, and waits up to `timeout` seconds for one. */
  async getUpdates(
    token: string,
    { offset, timeout }: { offset?: number; timeout: number },
    signal: AbortSignal,
  ): Promise<TelegramUpdate[]> {
    const allowed_updates = ['message', 'channel_post', 'edited_message', 'edited_channel_post'];
    const params = { offset, timeout, allowed_updates };
    const timeoutMs = (timeout + 15) * secondMs;
    return readUpdates(await this.#call(token, { method: 'getUpdates', params, timeoutMs, signal }));
  }

  async sendMessage(token: string, chatId: string, text: string, signal: AbortSignal): Promise<void> {
    const params = { chat_id: chatId, text, link_preview_options: { is_disabled: true } };
    await this.#call(token, { method: 'sendMessage', params, timeoutMs: 30 * secondMs, signal });
  }

  async #call(token: string, { method, params, timeoutMs, signal }: Call): Promise<unknown> {
    const mask = (text: string) => maskBotToken(text, token);
    const { status, text } = await this.#post(`/bot${token}/${method}`, params, timeLimit(timeoutMs, signal)).catch(
      (error) => {
        signal.throwIfAborted();
        throw new TelegramError('network', mask(networkDetail(error)), { isLater: !mayHaveBeenSent(error) });
      },
    );
    const answer = tryParseJson(text);
    if (answer === undefined) {
      throw new TelegramError(status >= 500 ? 'server' : 'bad_request', `HTTP ${status}: the answer is no JSON`);
    }
    const { ok, result } = asObject(answer);
    if (status < 200 || status > 299 || ok !== true) throw telegramErrorOf(status, asObject(answer), mask);
    return result;
  }

  async #post(path: string, params: JsonObject, signal: AbortSignal): Promise<{ status: number; text: string }> {
    const response = await this.fetch(withoutEnd(this.baseUrl, /\//) + path, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify(params),
      redirect: 'manual',
      signal,
    });
    const bytes = await bodyWithin(response, maxAnswerBytes);
    if (!bytes) throw new Error('the answer is too large');
    return { status: response.status, text: bytes.toString() };
  }
}

function networkDetail(error: unknown): string {
  const name = error instanceof Error ? error.name : 'Error';
  const code = systemErrorCode(error);
  return `${name}: ${errorText(error)}${code ? ` (${code})` : ''}`;
}
