import { type ChildProcess, spawn } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { createInterface } from 'node:readline';
import type { ErrorData } from '../../common/errors.ts';
import { databaseFile } from '../../runtime/storage/data-paths.ts';
import { Database } from '../../runtime/storage/database.ts';
import { projectDir, runtimeCli } from '../../scripts/folders.ts';
import type { Answer } from './answer.ts';
import { emptyEnvironment } from './empty-machine.ts';
import { asError, RpcClient } from './rpc-client.ts';

export interface RuntimeOptions {
  data: string;
  /** Any free port when not given. */
  port?: number;
  fake?: boolean;
  /** The folder of the pages it serves, when not the built one. */
  ui?: string;
  env?: Record<string, string>;
  /** Other devices may link with it. */
  peer?: 'lan' | 'off';
  /** Further words of the command line. */
  more?: string[];
  /** Kills it without warning. */
  signal?: AbortSignal;
  /** The folder of another version that is built there, when not this one. */
  version?: string;
  /** Another host to run on: the words before the command, and how its ports are reached from here. */
  on?: { command: string[]; reach(port: number): Promise<number> };
}

/** The built runtime as a child process, spoken to as the person at this computer. */
export class RuntimeProcess {
  readonly #clients: RpcClient[] = [];

  /** Resolves with the runtime's first output line; rejects with its error output when it ends before. */
  static async start({
    data,
    port = 0,
    fake = true,
    ui,
    env,
    peer = 'off',
    more = [],
    signal,
    version = projectDir,
    on,
  }: RuntimeOptions): Promise<RuntimeProcess> {
    const args = [
      '--data',
      data,
      '--workspace',
      join(data, 'workspace'),
      '--port',
      String(port),
      '--peer',
      peer,
      ...more,
    ];
    if (ui) args.push('--ui', ui);
    const [program = '', ...before] = [...(on?.command ?? []), process.execPath];
    const cli = join(version, relative(projectDir, runtimeCli));
    const child = spawn(program, [...before, cli, ...args, ...(fake ? ['--fake'] : [])], {
      env: emptyEnvironment(join(data, '.home'), env),
      signal,
      killSignal: 'SIGKILL',
    });
    // What the signal ends is told here too.
    child.once('error', () => {});
    let errors = '';
    child.stderr.on('data', (text) => (errors += text));
    const exited = new Promise<number | null>((resolve) => child.once('close', resolve));
    const line = await new Promise<string>((resolve, reject) => {
      createInterface(child.stdout).once('line', resolve);
      void exited.then((code) => reject(new Error(`The runtime ended with ${code}: ${errors}`)));
    });
    const printed: { port: number; token: string } = JSON.parse(line);
    const reached = on ? await on.reach(printed.port) : printed.port;
    return new RuntimeProcess(child, exited, data, reached, printed.token, env);
  }

  private constructor(
    readonly child: ChildProcess,
    readonly exited: Promise<number | null>,
    readonly data: string,
    readonly port: number,
    /** The person's token. */
    readonly token: string,
    readonly env?: Record<string, string>,
  ) {}

  get url(): string {
    return `http://127.0.0.1:${this.port}`;
  }

  /** The token of agents and scripts. */
  get launchToken(): string {
    return JSON.parse(readFileSync(join(this.data, 'runtime.json'), 'utf8')).token;
  }

  /** One call over `POST /rpc`. The runtime takes 600 of them a minute; for more, `connect`. */
  async call<Name extends string>(method: Name, params?: unknown, token = this.token): Promise<Answer<Name>> {
    const response = await fetch(`${this.url}/rpc`, {
      method: 'POST',
      headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
      body: JSON.stringify({ id: 1, method, params }),
    });
    const reply = (await response.json()) as { result: Answer<Name>; error?: ErrorData };
    if (reply.error) throw asError(reply.error);
    return reply.result;
  }

  async connect(hello: Record<string, unknown> = {}): Promise<RpcClient> {
    const client = await RpcClient.connect(this.port, { token: this.token, ...hello });
    this.#clients.push(client);
    return client;
  }

  /** Works on the data file beside the runtime, for what no method does yet. */
  withData<Result>(work: (db: Database) => Result): Result {
    const db = new Database(databaseFile(this));
    try {
      return work(db);
    } finally {
      db.close();
    }
  }

  log(): { level: string; msg: string; data?: Record<string, unknown> }[] {
    const lines = readFileSync(join(this.data, 'logs', 'runtime.log'), 'utf8').split('\n');
    return lines.filter(Boolean).map((line) => JSON.parse(line));
  }

  /** The warnings and errors of the log: what a healthy run leaves empty. */
  problems(): unknown[] {
    // The daily feeds are out of a test's reach.
    const isExpected = (msg: string) => msg === 'model list prices skipped';
    return this.log().filter(({ level, msg }) => (level === 'warn' || level === 'error') && !isExpected(msg));
  }

  /** Gives the exit code. "SIGKILL" is the power cut. */
  async stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | null> {
    this.child.kill(signal);
    const code = await this.exited;
    for (const client of this.#clients) client.close();
    return code;
  }
}
