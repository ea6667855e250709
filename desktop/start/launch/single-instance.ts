import { createHash } from 'node:crypto';
import { mkdtempSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { attempt } from '../../../common/attempt.ts';
import { isPlainObject, tryParseJson } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { holdFile } from '../../../machine/files/hold-file.ts';

/** Another start of the same company, which ended at once. */
export interface OtherStart {
  background: boolean;
}

const lockFile = 'lockfile';
const maxChars = 1_000;
const tellMs = 5 * secondMs;
/** Whoever only looks whether the folder is held has it for a moment. */
const waitMs = 300;

/** One desktop process for each company: whoever starts it again only tells the one that runs. */
export class SingleInstance {
  #server?: Server;
  #place?: string;
  #listener?: (other: OtherStart) => void;
  #missed: OtherStart[] = [];

  private constructor(
    private readonly dataDir: string,
    private readonly lock: { close(): void },
  ) {}

  /** Nothing when the company runs already, which has then heard of this start. */
  static async take(dataDir: string, start: OtherStart): Promise<SingleInstance | undefined> {
    const lock = holdFile(join(dataDir, lockFile), waitMs);
    if (!lock) {
      await tellRunning(dataDir, start);
      return undefined;
    }
    const instance = new SingleInstance(dataDir, lock);
    await instance.#listen().catch(() => {});
    return instance;
  }

  /** Also for the starts before somebody listened. */
  onOtherStart(listener: (other: OtherStart) => void): void {
    this.#listener = listener;
    for (const other of this.#missed.splice(0)) listener(other);
  }

  release(): void {
    this.#server?.close();
    for (const mark of Object.values(marks(this.dataDir))) rmSync(mark, { force: true });
    if (this.#place) rmSync(this.#place, { recursive: true, force: true });
    this.lock.close();
  }

  async #listen(): Promise<void> {
    const { dataDir } = this;
    const server = createServer((socket) => {
      let text = '';
      socket.setTimeout(tellMs, () => socket.destroy());
      socket.on('error', () => {});
      socket.setEncoding('utf8').on('data', (part: string) => {
        text += part;
        if (text.length > maxChars) socket.destroy();
        if (!text.endsWith('\n')) return;
        const told = tryParseJson(text);
        if (isPlainObject(told)) this.#hear({ background: told.background === true });
        socket.end('ok');
      });
    });
    server.unref();
    if (process.platform !== 'win32') this.#place = mkdtempSync(join(tmpdir(), 'tamsel-'));
    const address = this.#place ? join(this.#place, 'start') : pipeOf(dataDir);
    await new Promise<void>((resolve, reject) => server.once('error', reject).listen(address, resolve));
    this.#server = server;
    if (!this.#place) return;
    const { holder, socket } = marks(dataDir);
    for (const mark of [holder, socket]) rmSync(mark, { force: true });
    symlinkSync(`${hostname()}-${process.pid}`, holder);
    symlinkSync(address, socket);
  }

  #hear(other: OtherStart): void {
    if (this.#listener) this.#listener(other);
    else this.#missed.push(other);
  }
}

/** Links that lead nowhere, as a browser leaves them in its profile: who holds the folder, and where to reach it. */
export function marks(dataDir: string): { holder: string; socket: string } {
  return { holder: join(dataDir, 'SingletonLock'), socket: join(dataDir, 'SingletonSocket') };
}

export function instanceLock(dataDir: string): string {
  return join(dataDir, lockFile);
}

function pipeOf(dataDir: string): string {
  return `\\\\.\\pipe\\tamsel-${createHash('sha256').update(dataDir.toLowerCase()).digest('hex').slice(0, 32)}`;
}

/** It may have taken the folder only just now. */
async function tellRunning(dataDir: string, start: OtherStart): Promise<void> {
  const until = Date.now() + tellMs;
  while (Date.now() < until) {
    const address = process.platform === 'win32' ? pipeOf(dataDir) : attempt(() => readlinkSync(marks(dataDir).socket));
    if (address && (await tell(address, start))) return;
    await delay(100);
  }
}

function tell(address: string, start: OtherStart): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.write(`${JSON.stringify(start)}\n`));
    socket.setTimeout(tellMs, () => socket.destroy());
    socket.on('error', () => resolve(false));
    socket.on('data', () => {
      resolve(true);
      socket.destroy();
    });
    socket.on('close', () => resolve(false));
  });
}
