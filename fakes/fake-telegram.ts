import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { json } from 'node:stream/consumers';
import { closeAtOnce, listenOnLoopback } from './loopback.ts';

type Fields = Record<string, unknown>;

export interface TelegramUser {
  id: number;
  first_name: string;
}

interface Answer {
  status: number;
  body: Fields;
}

/** An answer in place of Telegram's own; or Telegram does its part, and the connection breaks before it can tell. */
export type TelegramFault = Answer | 'lost';

export function refusal(error_code: number, description = '', parameters?: Fields): Answer {
  return { status: error_code, body: { ok: false, error_code, description, parameters } };
}

/** Telegram's Bot API on loopback, with one bot. It keeps an update until the bot asks for a later one. */
export class FakeTelegram {
  token = '4242424242:AAfake-telegram-bot-token-012345678';
  readonly sent: { chatId: string; text: string }[] = [];
  /** The methods called, in order. */
  readonly calls: { method: string; params: Fields }[] = [];
  /** For the next calls of a method, in order. */
  readonly faults: Record<string, TelegramFault[]> = {};
  #updates: ({ update_id: number } & Fields)[] = [];
  #lastId = 500;
  #port = 0;
  #reader?: { look(): void; leave(): void };

  readonly #server = createServer((request, response) => void this.#answer(request, response));

  /** Gives the address for `TAMSEL_TELEGRAM_API`. */
  async listen(): Promise<string> {
    const address = await listenOnLoopback(this.#server);
    this.#port = Number(new URL(address).port);
    return address;
  }

  close(): void {
    closeAtOnce(this.#server);
  }

  /** After a close, at the same address. */
  async reopen(): Promise<void> {
    await listenOnLoopback(this.#server, this.#port);
  }

  /** Somebody writes: to the bot alone, unless a group is given. */
  writes(from: TelegramUser, text: string, chat: Fields = { id: from.id, type: 'private' }): void {
    this.update({ message: { from, chat, text } });
  }

  /** A message of any kind; its ids are added. */
  update(update: Record<string, Fields>): void {
    const update_id = ++this.#lastId;
    const numbered = Object.entries(update).map(([kind, message]) => [kind, { message_id: update_id, ...message }]);
    this.#updates.push({ update_id, ...Object.fromEntries(numbered) });
    this.#reader?.look();
  }

  /** Lets the oldest updates go, as after a day. */
  forget(count: number): void {
    this.#updates.splice(0, count);
  }

  /** The texts that reached a chat. */
  textsTo(chatId: number | string): string[] {
    return this.sent.filter((message) => message.chatId === String(chatId)).map(({ text }) => text);
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const [, token, method = ''] = /^\/bot([^/]+)\/(\w+)$/.exec(request.url ?? '') ?? [];
    const params = (await json(request)) as Fields;
    this.calls.push({ method, params });
    const fault = this.faults[method]?.shift();
    const answer = typeof fault === 'object' ? fault : await this.#run(token, method, params, response);
    if (fault === 'lost') response.destroy();
    else response.writeHead(answer.status, { 'content-type': 'application/json' }).end(JSON.stringify(answer.body));
  }

  async #run(token: string | undefined, method: string, params: Fields, response: ServerResponse): Promise<Answer> {
    if (token !== this.token) return refusal(401, 'Unauthorized');
    switch (method) {
      case 'getMe':
        return done({ id: Number.parseInt(token, 10), is_bot: true, username: 'tamsel_bot' });
      case 'getChat':
        return done({ id: params.chat_id });
      case 'getUpdates':
        return this.#give(params, response);
      case 'sendMessage':
        this.sent.push({ chatId: String(params.chat_id), text: String(params.text) });
        return done({ message_id: this.sent.length });
      default:
        return refusal(404, 'Not Found');
    }
  }

  /** A second reader ends the first. */
  async #give({ offset, timeout }: Fields, response: ServerResponse): Promise<Answer> {
    this.#reader?.leave();
    const from = Number(offset ?? 0);
    this.#updates = from < 0 ? this.#updates.slice(from) : this.#updates.filter(({ update_id }) => update_id >= from);
    const waited = await new Promise<'more' | 'over'>((resolve) => {
      const timer = setTimeout(() => resolve('more'), Number(timeout) * 1000);
      response.once('close', () => clearTimeout(timer));
      const look = () => this.#updates.length > 0 && resolve('more');
      this.#reader = { look, leave: () => resolve('over') };
      look();
    });
    if (waited === 'over') return refusal(409, 'Conflict: terminated by other getUpdates request');
    this.#reader = undefined;
    return done(this.#updates.slice(0, 100));
  }
}

function done(result: unknown): Answer {
  return { status: 200, body: { ok: true, result } };
}
