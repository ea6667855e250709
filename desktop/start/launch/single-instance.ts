import { mkdtempSync, readlinkSync, rmSync, symlinkSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { hostname, tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { attempt } from '../../../common/attempt.ts';
import { asText, isPlainObject, tryParseJson } from '../../../common/json.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { instanceLock, marks } from '../../../machine/companies/is-held.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { holdFile } from '../../../machine/files/hold-file.ts';

/** Another start of the same company. */
export interface OtherStart {
  background: boolean;
  /** The screen that the person sits at, where there can be several. */
  screen?: string;
}

/**
 * Whether it is done with having told this run, or takes the company over once this run has ended, or its person sits
 * at another screen.
 */
export type StartAnswer = (typeof answers)[number];

const answers = ['here', 'ending', 'elsewhere'] as const;
const maxChars = 1_000;
const tellMs = 5 * secondMs;
/** A busy PC may take that long. */
const silentMs = 15 * secondMs;
/** Longer than any quit takes. */
const endMs = 45 * secondMs;
const againMs = 100;
const elsewhereText =
  'Tamsel is open in another session of yours on this PC. Quit it there, or sign out there, and open it again.';
const silentText =
  'Tamsel is already running, but does not answer. Open it again in a minute. If that does not help, restart this PC.';
/** Whoever only looks whether the folder is held has it for a moment. */
const waitMs = 300;

/** One desktop process for each company: whoever starts it again only tells the one that runs. */
export class SingleInstance {
  #server?: Server;
  #place?: string;
  #listener?: (other: OtherStart) => StartAnswer;
  #missed: OtherStart[] = [];

  private constructor(
    private readonly dataDir: string,
    private readonly lock: { close(): void },
  ) {}

  /** Nothing when the company runs already, which has then heard of this start. A person learns when it has not. */
  static async take(dataDir: string, start: OtherStart): Promise<SingleInstance | undefined> {
    const begun = Date.now();
    let patience = silentMs;
    for (let wait = waitMs; ; wait = 0) {
      const lock = holdFile(instanceLock(dataDir), wait);
      if (lock) return SingleInstance.#hold(dataDir, lock);
      // It may have taken the folder only just now, or be about to leave it.
      const answer = await tellRunning(dataDir, start);
      if (answer === 'here') return undefined;
      if (answer === 'elsewhere') throw new Error(elsewhereText);
      if (answer === 'ending') patience = endMs;
      if (Date.now() - begun > patience) {
        if (start.background) return undefined;
        throw new Error(silentText);
      }
      await delay(againMs);
    }
  }

  static async #hold(dataDir: string, lock: { close(): void }): Promise<SingleInstance> {
    const instance = new SingleInstance(dataDir, lock);
    await instance.#listen().catch(() => {});
    return instance;
  }

  /** Also for the starts before somebody listened. */
  onOtherStart(listener: (other: OtherStart) => StartAnswer): void {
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
        if (!isPlainObject(told)) return socket.destroy();
        const { background, screen } = told;
        socket.end(this.#hear({ background: background === true, screen: asText(screen) || undefined }));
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

  #hear(other: OtherStart): StartAnswer {
    if (this.#listener) return this.#listener(other);
    this.#missed.push(other);
    return 'here';
  }
}

function pipeOf(dataDir: string): string {
  return `\\\\.\\pipe\\tamsel-${sha256Hex(dataDir.toLowerCase()).slice(0, 32)}`;
}

/** Nothing when nobody answers. */
async function tellRunning(dataDir: string, start: OtherStart): Promise<StartAnswer | undefined> {
  const address = process.platform === 'win32' ? pipeOf(dataDir) : attempt(() => readlinkSync(marks(dataDir).socket));
  if (!address) return undefined;
  return new Promise((resolve) => {
    const socket = connect(address, () => socket.write(`${JSON.stringify(start)}\n`));
    socket.setTimeout(tellMs, () => socket.destroy());
    socket.on('error', () => resolve(undefined));
    socket.on('data', (answer) => {
      resolve(answers.find((known) => known === String(answer)) ?? 'here');
      socket.destroy();
    });
    socket.on('close', () => resolve(undefined));
  });
}
