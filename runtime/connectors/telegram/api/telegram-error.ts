import { asNumber, asObject, asText, isGiven, type JsonObject } from '../../../../common/json.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { secondMs } from '../../../../common/time/durations.ts';

const messages = {
  unauthorized: 'Telegram rejected the bot token.',
  conflict: 'Another app reads the updates of this bot.',
  rate_limited: 'Telegram asked to slow down.',
  chat: 'Telegram refused messages for this chat.',
  bad_request: 'Telegram refused the request.',
  server: 'Telegram had a problem.',
  network: 'Telegram is not reachable.',
};

type TelegramErrorKind = keyof typeof messages;

interface Advice {
  /** With "rate_limited" only. */
  retryAfterMs?: number;
  /** The new id of a group that became a supergroup. */
  migrateTo?: string;
  /** Telegram has taken nothing, and may take it later. */
  isLater?: boolean;
}

export class TelegramError extends Error {
  override readonly name = 'TelegramError';
  readonly detail: string;
  readonly retryAfterMs?: number;
  readonly migrateTo?: string;
  readonly isLater: boolean;

  /** `detail` holds no token. */
  constructor(
    readonly kind: TelegramErrorKind,
    detail: string,
    { retryAfterMs, migrateTo, isLater = kind === 'server' }: Advice = {},
  ) {
    super(messages[kind]);
    this.detail = cutText(detail, 200);
    this.retryAfterMs = retryAfterMs;
    this.migrateTo = migrateTo;
    this.isLater = isLater;
  }
}

const chatRefusal = /chat not found|chat_id|rights|kicked|blocked|deactivated/i;

/** What an answer without `ok` means. `mask` takes tokens out of Telegram's words. */
export function telegramErrorOf(status: number, answer: JsonObject, mask: (text: string) => string): TelegramError {
  const code = asNumber(answer.error_code) ?? status;
  const detail = mask(asText(answer.description) || `HTTP ${status}`);
  const { retry_after, migrate_to_chat_id } = asObject(answer.parameters);
  if (code === 401 || code === 404) return new TelegramError('unauthorized', detail);
  if (code === 409) return new TelegramError('conflict', detail);
  if (code === 429) {
    const seconds = asNumber(retry_after) ?? 0;
    return new TelegramError('rate_limited', detail, { retryAfterMs: seconds > 0 ? seconds * secondMs : secondMs });
  }
  const moved = isGiven(migrate_to_chat_id);
  if (code === 403 || moved || (code === 400 && chatRefusal.test(detail))) {
    return new TelegramError('chat', detail, { migrateTo: moved ? String(migrate_to_chat_id) : undefined });
  }
  return new TelegramError(code >= 500 ? 'server' : 'bad_request', detail);
}

/** Every bot token in the text becomes "•••": it stands in the address of each request. */
export function maskBotToken(text: string, token = ''): string {
  return (token ? text.replaceAll(token, '•••') : text).replace(/\d{3,20}:[\w-]{20,}/g, '•••');
}
