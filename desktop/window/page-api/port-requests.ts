import type { DesktopApi } from '../../../common/desktop/desktop-api.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { PageShell } from '../../platform/chromium/page/page-shell.ts';

type Done = (port: unknown, error?: unknown) => void;

/**
 * A list of its own: the page's scripts could replace what an array does, and so take a place in it. `next` is always
 * there, or they could give every object one.
 */
interface Request {
  done: Done;
  next: Request | undefined;
}

const { apply } = Reflect;
const { close } = MessagePort.prototype;

/** The page's ports to the runtime, one after another. The app's page claims them for itself as it starts. */
export class PortRequests {
  readonly #prefix = randomHex(16);
  #generation = 0;
  #claimed = false;
  #first?: Request;
  #last?: Request;
  #timer?: ReturnType<typeof setTimeout>;

  constructor(private readonly shell: Pick<PageShell, 'send'>) {}

  connector(): Pick<DesktopApi, 'connect' | 'claimConnector'> {
    const ask = (done: Done) => this.#enqueue(done);
    return {
      connect: () =>
        new Promise((resolve, reject) => {
          if (this.#claimed) throw new Error('The runtime connection belongs to the app window.');
          ask((port, error) => (port ? resolve(port) : reject(error)));
        }),
      claimConnector: () => {
        if (this.#claimed) throw new Error('The runtime connector was already claimed.');
        this.#claimed = true;
        return ask;
      },
    };
  }

  /** The runtime has ended, and with it the port that the page had. */
  nextGeneration(): void {
    this.#generation++;
  }

  /** What the desktop process answered: a port, or why there is none. */
  settle(reason: unknown, port: MessagePort | undefined): void {
    if (this.#first) {
      const inUse = reason === 'in_use';
      this.#finish(port, inUse ? 'The runtime connection is already open.' : 'The runtime is not running.');
    } else if (port) {
      this.#generation++;
      apply(close, port, []);
    }
  }

  #enqueue(done: Done): void {
    const request: Request = { done, next: undefined };
    if (this.#last) this.#last.next = request;
    else this.#first = request;
    this.#last = request;
    if (this.#first === request) this.#ask();
  }

  #ask(): void {
    this.#timer = setTimeout(() => this.#finish(undefined, 'The runtime is not running.'), minuteMs);
    this.shell.send('runtime:connect', `${this.#prefix}.${this.#generation}`);
  }

  #finish(port: MessagePort | undefined, problem: string): void {
    const request = this.#first;
    clearTimeout(this.#timer);
    this.#first = request?.next;
    if (!this.#first) this.#last = undefined;
    try {
      if (port) request?.done(port);
      else request?.done(undefined, new Error(problem));
    } catch {
      // The caller's own trouble.
    }
    if (this.#first && this.#first === request?.next) this.#ask();
  }
}

function randomHex(bytes: number): string {
  const numbers = crypto.getRandomValues(new Uint8Array(bytes));
  return Array.from(numbers, (number) => number.toString(16).padStart(2, '0')).join('');
}
