import { connect } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { throwUnavailable } from '../../../common/errors.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { ProcessLease } from '../../../machine/processes/process-lease.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Services } from '../../services.ts';

const usualPort = 5037;
const startMs = 10 * secondMs;
const answerMs = 2 * secondMs;

/**
 * All adb commands of a PC go through one server. The first command would leave one running for good, so it is started
 * here beforehand, and ends with the runtime. Another program's server is used as it is.
 */
export class AdbServer {
  readonly #port: number;
  #lease?: ProcessLease;
  #starting?: Promise<void>;

  constructor(
    private readonly supervisor: Services['supervisor'],
    private readonly env: Environment,
  ) {
    this.#port = Number(env.ANDROID_ADB_SERVER_PORT) || usualPort;
  }

  /** `version`: that of the program. It would end a server of another one, and leave its own behind. */
  async ready(adb: string, version: number): Promise<void> {
    // It is not on this PC.
    if (this.env.ADB_SERVER_SOCKET) return;
    if ((await this.#ask('host:version')) === version) return;
    this.#starting ??= this.#start(adb, version).finally(() => {
      this.#starting = undefined;
    });
    await this.#starting;
  }

  async #start(adb: string, version: number): Promise<void> {
    const running = await this.#ask('host:version');
    if (running === version) return;
    if (running !== undefined) await this.#ask('host:kill');
    await this.#lease?.release();
    this.#lease = this.supervisor.spawn({
      command: adb,
      args: ['-P', String(this.#port), 'nodaemon', 'server'],
      env: this.env,
      owner: 'adb server',
      kind: 'light',
      stdio: 'ignore',
    });
    for (const until = performance.now() + startMs; performance.now() < until; await sleep(50))
      if ((await this.#ask('host:version')) === version) return;
    await this.#lease.release();
    throwUnavailable('adb could not be started.');
  }

  /** The number it answers with; nothing when no server listens. */
  async #ask(service: string): Promise<number | undefined> {
    const socket = connect({ port: this.#port, host: '127.0.0.1' });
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
}
