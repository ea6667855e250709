import { win32 } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { dropUndefined } from '../../../../common/columns.ts';
import { systemErrorCode } from '../../../../common/errors.ts';
import { isPlainObject, type JsonObject } from '../../../../common/json.ts';
import { PendingCalls } from '../../../../common/pending-calls.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { cleanLine } from '../../../../common/text/cut-text.ts';
import { LineSplitter } from '../../../../common/text/line-splitter.ts';
import { secondMs } from '../../../../common/time/durations.ts';
import { unrefTimers } from '../../../../common/time/timers.ts';
import type { ProcessLease } from '../../../../machine/processes/process-lease.ts';
import type { ProcessSupervisor } from '../../../../machine/processes/process-supervisor.ts';
import { diskFiles } from '../../../models/programs/program-files.ts';
import type { Environment } from '../../../outside/addresses.ts';
import { McpTransportError } from '../mcp-errors.ts';
import { appText, routeMessages } from '../mcp-response.ts';
import type { IncomingHandler, McpRequest, McpResponse, McpWire } from '../mcp-wire.ts';
import { parseAppJson } from '../parse-app-json.ts';
import { LastWords } from './last-words.ts';
import { windowsProgram } from './windows-program.ts';

const inherited = ['HOME', 'LOGNAME', 'PATH', 'SHELL', 'TERM', 'USER', 'LANG', 'LC_ALL', 'TMPDIR'];
const inheritedOnWindows = [
  'APPDATA',
  'HOMEDRIVE',
  'HOMEPATH',
  'LOCALAPPDATA',
  'PATH',
  'PATHEXT',
  'PROCESSOR_ARCHITECTURE',
  'SYSTEMDRIVE',
  'SYSTEMROOT',
  'WINDIR',
  'COMSPEC',
  'TEMP',
  'TMP',
  'USERNAME',
  'USERPROFILE',
  'PROGRAMFILES',
  'PROGRAMFILES(X86)',
  'PROGRAMDATA',
  'ALLUSERSPROFILE',
];

export interface McpStdioTarget {
  command: string;
  args: readonly string[];
  cwd?: string;
  /** The entry's own variables alone; what a program inherits is added here. */
  env?: Record<string, string>;
}

interface StdioTransportOptions {
  incoming: IncomingHandler;
  supervisor: ProcessSupervisor;
  /** The runtime's own, of which a program inherits a few variables. */
  env: Environment;
}

const maxLineChars = 16 * mebibyte;
/** An answer or a last word may still be on its way when the program has gone. */
const lastOutputMs = 50;
const exitMs = 2 * secondMs;

/** An app that is a program on this PC: one JSON text a line, over its standard streams. */
export class McpStdioTransport implements McpWire {
  readonly #calls = new PendingCalls<boolean, McpResponse>();
  readonly #lines = new LineSplitter();
  readonly #program: string;
  readonly #lastWords: LastWords;
  #startError?: string;
  #badLines = 0;
  #skipsLine = false;
  #stopping = false;
  /** Why the program is gone. */
  #failure?: string;
  #closing?: Promise<void>;

  static async start(target: McpStdioTarget, options: StdioTransportOptions): Promise<McpStdioTransport> {
    const { command, args, cwd, env = {} } = target;
    const { platform } = process;
    const onWindows = platform === 'win32';
    const launch = onWindows ? await windowsProgram(target, { env: options.env, files: diskFiles }) : { command, args };
    try {
      const lease = options.supervisor.spawn({
        ...launch,
        cwd,
        env: programEnv(env, options.env, platform),
        owner: 'app',
        kind: 'light',
      });
      return new McpStdioTransport(target, options.incoming, lease);
    } catch (cause) {
      throw new McpTransportError("The app's program could not be started.", { cause });
    }
  }

  private constructor(
    { command, env = {} }: McpStdioTarget,
    private readonly incoming: IncomingHandler,
    private readonly lease: ProcessLease,
  ) {
    this.#program = appText(cleanLine(win32.basename(command)), 60) || 'program';
    this.#lastWords = new LastWords(Object.values(env));
    const { child, exited } = lease;
    const stop = () => this.#stop();
    child.on('error', (error) => (this.#startError ??= systemErrorCode(error) ?? 'ERROR'));
    child.stdin?.on('error', stop);
    child.stdout?.setEncoding('utf8').on('data', (text: string) => this.#read(text));
    child.stdout
      ?.on('end', () => this.#read('\n'))
      .on('close', stop)
      .on('error', stop);
    child.stderr?.setEncoding('utf8').on('data', (text: string) => this.#lastWords.add(text));
    child.stderr?.on('error', () => {});
    void exited.then(stop);
  }

  get isGone(): boolean {
    return this.#stopping;
  }

  async send(message: McpRequest, signal: AbortSignal, toolCall: boolean): Promise<McpResponse> {
    return this.#calls.call(() => this.#write(message), { id: message.id, meta: toolCall, signal });
  }

  /** Settles once the program took it, so that its owner sees when it stops reading. */
  deliver(message: JsonObject): Promise<void> {
    return new Promise((resolve) => this.#write(message, resolve));
  }

  negotiated(): void {}

  reset(): void {}

  hint(): string | undefined {
    return this.#badLines > 0 ? "The app's program wrote text that is not MCP." : undefined;
  }

  close(): Promise<void> {
    this.#closing ??= this.#end();
    return this.#closing;
  }

  async #end(): Promise<void> {
    this.#fail('The connection to the app was closed.');
    this.lease.child.stdin?.end();
    await Promise.race([this.lease.exited, delay(exitMs, undefined, { ref: false })]);
    await this.lease.release();
  }

  #write(message: JsonObject, written?: () => void): void {
    if (this.#closing) throw new McpTransportError('The connection to the app is closed.');
    const { stdin } = this.lease.child;
    if (this.#failure || !stdin?.writable) throw new McpTransportError(this.#failure ?? "The app's program stopped.");
    stdin.write(`${JSON.stringify(message)}\n`, written);
  }

  #read(text: string): void {
    for (const line of this.#lines.take(text)) this.#readLine(line);
    if (this.#lines.unfinished.length <= maxLineChars) return;
    this.#lines.unfinished = '';
    this.#skipsLine = true;
  }

  #readLine(line: string): void {
    const received = this.#skipsLine ? undefined : parseAppJson(line);
    const isBad = this.#skipsLine || (received === undefined && line.trim());
    this.#skipsLine = false;
    if (isBad) this.#badLines++;
    if (received === undefined) return;
    const answer = (response: McpResponse) => this.#calls.answer(response.id, response);
    routeMessages(received, answer, (message) => {
      if (isPlainObject(message)) this.incoming(message);
      else this.#badLines++;
    });
  }

  /** The program has ended, or no longer speaks or listens. */
  #stop(): void {
    if (this.#stopping) return;
    this.#stopping = true;
    unrefTimers.set(() => {
      this.#failure = this.#stopText();
      this.#fail(this.#failure);
    }, lastOutputMs);
  }

  #fail(message: string): void {
    this.#calls.close((sent) => new McpTransportError(message, { sent }));
  }

  #stopText(): string {
    if (this.#startError === 'ENOENT') return `The app's program was not found: ${this.#program}.`;
    if (this.#startError) return "The app's program could not be started.";
    const line = this.#lastWords.line();
    if (line) return `The app's program stopped: ${line}`;
    return this.#badLines > 0
      ? "The app's program stopped (it wrote text that is not MCP)."
      : "The app's program stopped.";
  }
}

/** An app's program gets the few variables that every program needs, and its own: never a key that the runtime was given. */
export function programEnv(own: Environment, env: Environment, platform: NodeJS.Platform): Record<string, string> {
  const onWindows = platform === 'win32';
  const names = new Set(onWindows ? inheritedOnWindows : inherited);
  const keyOf = (name: string) => (onWindows ? name.toUpperCase() : name);
  const replaced = new Set(Object.keys(own).map(keyOf));
  // A value that begins with "()" is a function of an old shell.
  const kept = Object.entries(env).filter(
    ([name, value]) => names.has(keyOf(name)) && !replaced.has(keyOf(name)) && !value?.startsWith('()'),
  );
  return dropUndefined<NodeJS.ProcessEnv>(Object.fromEntries([...kept, ...Object.entries(own)])) as Record<
    string,
    string
  >;
}
