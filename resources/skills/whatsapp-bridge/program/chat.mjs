// The company's chat, as an outside member reaches it.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** How long to wait for a company that is restarting. */
const restartMs = 3000;

export class CallError extends Error {
  /** With `retryAfterMs`, the same call may work later. */
  constructor(message, retryAfterMs) {
    super(message);
    this.retryAfterMs = retryAfterMs;
  }
}

export class Chat {
  #calls = 0;

  constructor(dataFolder, { conversationId, token }) {
    this.file = join(dataFolder, 'runtime.json');
    this.id = conversationId;
    this.token = token;
  }

  async call(method, params) {
    const body = JSON.stringify({ id: ++this.#calls, method, params });
    const headers = { 'content-type': 'application/json' };
    const answer = await this.#ask('/rpc', { method: 'POST', headers, body })
      .then((response) => response.json())
      .catch((error) => {
        throw new CallError(`${method}: ${error.message}`, restartMs);
      });
    const { error, result } = answer;
    if (!error) return result;
    const isBusy = error.code === 'unavailable' || error.code === 'rate_limited';
    throw new CallError(`${method}: ${error.message}`, isBusy ? (error.retryAfterMs ?? restartMs) : undefined);
  }

  /** The chat's events, until the connection ends. The first is "ready". */
  async *events() {
    const response = await this.#ask(`/events?topics=chat:${encodeURIComponent(this.id)}`);
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const decoder = new TextDecoder();
    let rest = '';
    let event = '';
    for await (const chunk of response.body) {
      const lines = (rest + decoder.decode(chunk, { stream: true })).split(/\r?\n/);
      rest = lines.pop();
      for (const line of lines) {
        if (line.startsWith('event: ')) event = line.slice(7);
        if (line.startsWith('data: ')) yield { event, data: JSON.parse(line.slice(6)) };
      }
    }
    throw new Error('the connection ended');
  }

  /** The company takes a new port at each start. After a crash, the old one may be another program's by now. */
  async #ask(path, request = {}) {
    const { port, pid } = JSON.parse(readFileSync(this.file, 'utf8'));
    process.kill(pid, 0);
    const headers = { ...request.headers, authorization: `Bearer ${this.token}` };
    return fetch(`http://127.0.0.1:${port}${path}`, { ...request, headers });
  }
}
