import { access } from 'node:fs/promises';
import { OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { lastChars } from '../../../common/text/cut-text.ts';
import { secondMs } from '../../../common/time/durations.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Services } from '../../services.ts';
import { adbPlaces } from '../sdk/sdk-places.ts';
import { AdbServer } from './adb-server.ts';
import { type ProgramResult, type RunLimits, runProgram } from './run-program.ts';

export interface AdbOptions extends Partial<RunLimits> {
  /** A failure is for the caller to read. */
  allowFailure?: boolean;
  /** It does something on the phone, which may have happened when it fails. */
  acts?: boolean;
}

export interface AdbResult extends Omit<ProgramResult, 'stdout'> {
  bytes: Buffer;
  /** The same, as text. */
  stdout: string;
}

const installs: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'winget install Google.PlatformTools',
  darwin: 'brew install --cask android-platform-tools',
};
export const adbInstall = installs[process.platform] ?? 'apt install adb';
const missingText = `adb (Android platform tools) is not installed on this PC. Install "Android SDK Platform-Tools" (${adbInstall} – skill phone-adb) and put adb on the PATH.`;
const usualBytes = 4 * 1024 * 1024;

interface Program {
  path: string;
  version: number;
}

/** The program `adb`, and its failures in words. All companies share its server, so whatever else starts adb gives it `env`. */
export class Adb {
  readonly #server: AdbServer;
  #found?: Program;
  #search?: Promise<Program | undefined>;

  constructor(private readonly services: Pick<Services, 'supervisor' | 'finder' | 'outside'>) {
    const { env, home } = services.outside;
    // Its key, by which phones know this PC, lies in the home folder.
    this.#server = new AdbServer({ ...env, HOME: home }, home);
  }

  /** For what starts adb by itself. */
  get env(): Environment {
    return this.#server.env;
  }

  async stop(): Promise<void> {
    await this.#server.leave();
  }

  /** As far as the last search knows. */
  get installed(): boolean {
    return this.#found !== undefined;
  }

  async available(): Promise<boolean> {
    return (await this.#locate()) !== undefined;
  }

  async run(args: readonly string[], options: AdbOptions = {}): Promise<AdbResult> {
    const { timeoutMs = 20 * secondMs, maxBytes = usualBytes, allowFailure, acts, signal, input } = options;
    const program = (await this.#locate()) ?? throwUnavailable(missingText);
    await this.#server.ready(program.path, program.version);
    const limits = { timeoutMs, maxBytes, signal, input };
    const { stdout, ...result } = await this.#start(program.path, args, limits).catch((error: unknown) => {
      throw acts ? mayHaveRun(error) : error;
    });
    if (result.code !== 0 && !(allowFailure && result.code !== undefined)) {
      const failed = failure(result, args[0] === '-s' ? args[1] : undefined);
      throw acts ? mayHaveRun(failed) : failed;
    }
    return { ...result, bytes: stdout, stdout: stdout.toString() };
  }

  /** A command line for the phone's shell. */
  shell(serial: string, line: string, options?: AdbOptions): Promise<AdbResult> {
    return this.run(['-s', serial, 'shell', line], options);
  }

  /** The same for what no other program on this PC may see: the shell reads it, in place of an argument. */
  privateShell(serial: string, line: string, options?: AdbOptions): Promise<AdbResult> {
    return this.shell(serial, 'sh', { ...options, input: shellInput(line) });
  }

  #start(command: string, args: readonly string[], limits: RunLimits): Promise<ProgramResult> {
    return runProgram(this.services.supervisor, { command, args, env: this.env }, limits);
  }

  /** What was found stays found; after a miss the next caller searches again. */
  async #locate(): Promise<Program | undefined> {
    if (this.#found) return this.#found;
    this.#search ??= this.#find().finally(() => {
      this.#search = undefined;
    });
    return this.#search;
  }

  async #find(): Promise<Program | undefined> {
    const { finder, outside } = this.services;
    if (outside.env.OSTREL_ADB === 'none') return undefined;
    const named = await finder.find('adb', { force: true }).catch(() => undefined);
    for (const path of [...(named ? [named.command] : []), ...adbPlaces(outside)]) {
      const isThere = await access(path).then(
        () => true,
        () => false,
      );
      if (!isThere) continue;
      const { stdout } = await this.#start(path, ['version'], { timeoutMs: 10 * secondMs, maxBytes: 65_536 });
      // "Android Debug Bridge version 1.0.41"
      const [, version] = /version \d+\.\d+\.(\d+)/.exec(stdout.toString()) ?? [];
      if (!version) continue;
      this.#found = { path, version: Number(version) };
      return this.#found;
    }
    return undefined;
  }
}

/** What a shell reads to run a command line and end with its code. */
export function shellInput(line: string): string {
  return `{ ${line}\n} </dev/null\nexit $?\n`;
}

/** Unless the phone was not there at all. */
function mayHaveRun(error: unknown): unknown {
  if (!(error instanceof OstrelError) || error.details?.reachable === false) return error;
  const look = 'The step was sent, so it may have run: I look at the phone (phone.ui_tree) before I repeat it.';
  return new OstrelError('unknown_effect', `${error.message} ${look}`);
}

function failure({ code, stderr }: Pick<ProgramResult, 'code' | 'stderr'>, serial?: string): OstrelError {
  const tail = lastChars(stderr.trim().split(/\r?\n/).slice(-2).join(' '), 300);
  if (code === undefined) return new OstrelError('timeout', 'The phone did not answer in time.');
  const says = (text: string) => new OstrelError('unavailable', text, { details: { reachable: false } });
  if (/unauthorized/i.test(tail)) {
    return says('The phone has not allowed this PC yet: unlock it and accept the "Allow USB debugging" prompt.');
  }
  if (/device offline|no devices|not found/i.test(tail)) {
    return says(`The phone is not reachable (${tail}). ${wayBack(serial)}`);
  }
  throwUnavailable(tail ? `adb failed: ${tail.replace(/\.$/, '')}.` : 'adb failed.');
}

/** A phone on wireless debugging goes by its address, or by the name that it announces. */
function wayBack(serial = ':'): string {
  if (serial.startsWith('emulator-')) return 'Start the emulator again.';
  return /:|\._tcp/.test(serial) ? 'Reconnect wireless debugging.' : 'Plug its cable in again.';
}
