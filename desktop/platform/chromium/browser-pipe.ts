import { type ChildProcess, spawn } from 'node:child_process';
import type { Readable, Writable } from 'node:stream';
import type { JsonObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';

interface Waiting {
  method: string;
  resolve(result: JsonObject): void;
  reject(error: Error): void;
}

interface Message {
  id?: number;
  method?: string;
  params?: JsonObject;
  result?: JsonObject;
  error?: { message: string };
  sessionId?: string;
}

/** Put together and read, a longer one would hold up this process, and the person's mouse with it. */
const longestOfWebsites = 16 * mebibyte;

export type BrowserEvent = (params: JsonObject, sessionId?: string) => void;

/** A browser of our own, which ends when this process does: its pipe closes. */
export class BrowserPipe {
  readonly #child: ChildProcess;
  readonly #waiting = new Map<number, Waiting>();
  readonly #listeners = new Map<string, Set<BrowserEvent>>();
  #next = 0;
  readonly ended: Promise<void>;

  /** `showsWebsites`: its pages are anybody's, and may make a message as long as they like. */
  constructor(program: string, args: string[], env: NodeJS.ProcessEnv, showsWebsites = false) {
    const stdio = ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] as const;
    this.#child = spawn(program, ['--remote-debugging-pipe', ...args], { stdio: [...stdio], env });
    this.ended = new Promise((resolve) => {
      this.#child.once('error', () => resolve());
      this.#child.once('exit', () => resolve());
    });
    void this.ended.then(() => this.#fail());
    this.#commands.on('error', () => {});
    const longest = showsWebsites ? longestOfWebsites : Infinity;
    readMessages(this.#child.stdio[4] as Readable, longest, (message) => this.#receive(message));
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  call(method: string, params: JsonObject = {}, sessionId?: string): Promise<JsonObject> {
    return new Promise((resolve, reject) => {
      if (this.#child.exitCode !== null || this.#child.signalCode !== null)
        return reject(new Error('The browser ended.'));
      const id = ++this.#next;
      this.#waiting.set(id, { method, resolve, reject });
      this.#commands.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  on(event: string, listener: BrowserEvent): () => void {
    const all = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, all.add(listener));
    return () => void all.delete(listener);
  }

  async close(): Promise<void> {
    void this.call('Browser.close').catch(() => {});
    const kill = setTimeout(() => this.#child.kill('SIGKILL'), 3000);
    await this.ended;
    clearTimeout(kill);
  }

  get #commands(): Writable {
    return this.#child.stdio[3] as Writable;
  }

  #receive({ id, method, params = {}, result = {}, error, sessionId }: Message): void {
    if (method) {
      for (const listener of [...(this.#listeners.get(method) ?? [])]) listener(params, sessionId);
      return;
    }
    const call = this.#waiting.get(id ?? 0);
    this.#waiting.delete(id ?? 0);
    if (error) call?.reject(new Error(`${call.method}: ${error.message}`));
    else call?.resolve(result);
  }

  #fail(): void {
    for (const { reject } of this.#waiting.values()) reject(new Error('The browser ended.'));
    this.#waiting.clear();
  }
}

/** Each ends with a zero byte. One that is too long is not read: whoever waits for it as an answer hears that. */
function readMessages(stream: Readable, longest: number, receive: (message: Message) => void): void {
  let parts: Buffer[] = [];
  let length = 0;
  const add = (part: Buffer) => {
    length += part.length;
    parts.push(part);
    // Its beginning says what it was.
    if (length > longest) parts = parts.slice(0, 2);
  };
  stream.on('error', () => {});
  stream.on('data', (data: Buffer) => {
    let rest = data;
    for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
      add(rest.subarray(0, end));
      const text = Buffer.concat(parts).toString();
      const message = length > longest ? tooLong(text) : JSON.parse(text);
      parts = [];
      length = 0;
      rest = rest.subarray(end + 1);
      if (message) receive(message);
    }
    if (rest.length > 0) add(rest);
  });
}

function tooLong(text: string): Message | undefined {
  const [, id] = /^\{"id":(\d+)/.exec(text) ?? [];
  return id ? { id: Number(id), error: { message: 'The answer is too long.' } } : undefined;
}
