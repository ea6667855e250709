import { chmodSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { connect, type NetConnectOpts } from 'node:net';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { attempt } from '../../../common/attempt.ts';
import { throwUnavailable } from '../../../common/errors.ts';
import { newId } from '../../../common/ids.ts';
import { secondMs } from '../../../common/time/durations.ts';
import { readFile, readFileSync, writeFileSync } from '../../../machine/files/open-file.ts';
import { processAlive } from '../../../machine/processes/process-alive.ts';
import { spawnProcess } from '../../../machine/processes/spawn-process.ts';
import type { Environment } from '../../outside/addresses.ts';

const usualPort = 5037;
const startMs = 10 * secondMs;
const answerMs = 2 * secondMs;

interface Place {
  at: NetConnectOpts;
  /** As adb's programs take it. */
  address: string;
}

/**
 * All adb commands of an account go through one server, which its companies share: the last of them ends it. Whoever
 * reaches it operates the phones, and it asks nobody who they are, so it listens where no other account comes. One that
 * another program of this account has started holds the phones already, and is used as it is.
 */
export class AdbServer {
  readonly #own: Place;
  readonly #others: Place;
  readonly #folder: string;
  /** The process that a company has started as the server. */
  readonly #started: string;
  #used: Place;
  /** Tells the other companies that this one needs the server. */
  #mark?: string;
  #starting?: Promise<void>;

  constructor(
    private readonly given: Environment,
    home: string,
  ) {
    const port = Number(given.ANDROID_ADB_SERVER_PORT) || usualPort;
    this.#folder = join(home, '.android', 'tamsel');
    this.#started = join(this.#folder, 'server');
    const path = join(this.#folder, 'adb');
    this.#others = { at: { port, host: '127.0.0.1' }, address: `tcp:127.0.0.1:${port}` };
    // On Windows adb knows no other way.
    this.#own = process.platform === 'win32' ? this.#others : { at: { path }, address: `localfilesystem:${path}` };
    this.#used = this.#own;
  }

  /** For every program that gives commands to adb, or starts one that does. */
  get env(): Environment {
    return { ADB_SERVER_SOCKET: this.#used.address, ...this.given };
  }

  /** `version`: that of the program. It would end a server of another one, and leave its own behind. */
  async ready(adb: string, version: number): Promise<void> {
    // It is not on this PC.
    if (this.given.ADB_SERVER_SOCKET) return;
    this.#starting ??= this.#find(adb, version).finally(() => {
      this.#starting = undefined;
    });
    await this.#starting;
  }

  /** The phones stay with the companies that go on. */
  async leave(): Promise<void> {
    if (!this.#mark) return;
    rmSync(this.#mark, { force: true });
    this.#mark = undefined;
    const marks = readdirSync(this.#folder).filter((name) => /^\d+-/.test(name));
    const isNeeded = marks.some((name) => processAlive(Number.parseInt(name, 10)));
    if (!isNeeded && this.#isOurs) await ask(this.#own, 'host:kill');
  }

  /** On Windows, another program may have started the one that all share. */
  get #isOurs(): boolean {
    return processAlive(Number(attempt(() => readFileSync(this.#started, 'utf8'))));
  }

  async #find(adb: string, version: number): Promise<void> {
    const running = await ask(this.#own, 'host:version');
    if (running === undefined && (await this.#isOthersThere(version))) {
      this.#used = this.#others;
      return;
    }
    this.#used = this.#own;
    this.#join();
    if (running === version) return;
    if (running !== undefined) await ask(this.#own, 'host:kill');
    await this.#start(adb, version);
  }

  async #isOthersThere(version: number): Promise<boolean> {
    const { at } = this.#others;
    return 'port' in at && (await isOwnAccounts(at.port)) && (await ask(this.#others, 'host:version')) === version;
  }

  #join(): void {
    if (this.#mark) return;
    mkdirSync(this.#folder, { recursive: true, mode: 0o700 });
    chmodSync(this.#folder, 0o700);
    const mark = join(this.#folder, `${process.pid}-${newId('adb')}`);
    writeFileSync(mark, '');
    this.#mark = mark;
  }

  async #start(adb: string, version: number): Promise<void> {
    const args = ['-L', this.#own.address, 'nodaemon', 'server'];
    // It outlives the company that starts it while another one needs it.
    const child = spawnProcess(adb, args, { env: this.given, detached: true, stdio: 'ignore' });
    child.on('error', () => {});
    child.unref();
    if (child.pid) writeFileSync(this.#started, String(child.pid));
    for (const until = performance.now() + startMs; performance.now() < until; await sleep(50))
      if ((await ask(this.#own, 'host:version')) === version) return;
    child.kill();
    throwUnavailable('adb could not be started.');
  }
}

/** Another account may listen there, and would get whatever is typed on a phone. Only Linux tells whose a port is. */
async function isOwnAccounts(port: number): Promise<boolean> {
  const tables = await Promise.all(
    ['tcp', 'tcp6'].map((name) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')),
  );
  const rows = tables.flatMap((table) => table.split('\n').map((row) => row.trim().split(/\s+/)));
  const listening = '0A';
  const owners = rows.flatMap(([, local = '', , state, , , , owner]) =>
    state === listening && Number.parseInt(local.split(':')[1] ?? '', 16) === port ? Number(owner) : [],
  );
  return owners.length > 0 && owners.every((owner) => owner === process.getuid?.());
}

/** The number that a server answers with; nothing when none listens. */
async function ask({ at }: Place, service: string): Promise<number | undefined> {
  const socket = connect(at);
  let answer = '';
  socket.setEncoding('latin1').setTimeout(answerMs, () => socket.destroy());
  socket.on('data', (text) => {
    answer += text;
  });
  const closed = new Promise((resolve) => socket.on('error', () => {}).on('close', resolve));
  socket.write(`${service.length.toString(16).padStart(4, '0')}${service}`);
  await closed;
  const [, digits] = /^OKAY[\da-f]{4}([\da-f]+)$/i.exec(answer) ?? [];
  return digits ? Number.parseInt(digits, 16) : answer ? 0 : undefined;
}
