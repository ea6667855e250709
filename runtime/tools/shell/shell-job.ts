import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { errorText, OstrelError } from '../../../common/errors.ts';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';
import { type Launch, powershellCommand } from '../../../machine/processes/powershell.ts';
import type { ProcessLease } from '../../../machine/processes/process-lease.ts';
import { thisSystem } from '../../../machine/processes/process-system.ts';
import { groupWithDescendants, listProcesses } from '../../../machine/processes/process-tree.ts';
import type { Environment } from '../../outside/addresses.ts';
import type { Services } from '../../services.ts';
import { BoundedOutput } from './bounded-output.ts';

/** A program left running in the background keeps the streams open, and must not hold the call. */
const streamsAfterExitMs = 1500;

const mode = 'shell-job-v1';
const capable = new Map<string, boolean>();

/** One command in the system's shell, with both of its streams in one output. */
export class ShellJob {
  readonly output = new BoundedOutput();
  /** The exit code; nothing when a signal ended it. Fails when the shell did not start. */
  readonly ended: Promise<number | undefined>;
  readonly #lease: ProcessLease;

  constructor(services: Services, command: string, { cwd, env }: { cwd: string; env: Environment }) {
    const { file, args, brokered = false } = launchOf(services, command);
    const stdin = brokered ? 'pipe' : 'ignore';
    this.#lease = services.supervisor.spawn({
      command: file,
      args,
      cwd,
      env,
      stdio: [stdin, 'pipe', 'pipe'],
      owner: 'shell',
      kind: 'light',
      background: true,
    });
    const { stdout, stderr } = this.#lease.child;
    for (const stream of [stdout, stderr]) stream?.on('data', (chunk: Buffer) => this.output.add(chunk));
    this.ended = this.#awaitEnd();
  }

  /** Ends the command and all it started, also what has left its process group. */
  async kill(): Promise<void> {
    const { pid } = this.#lease;
    if (pid !== undefined && thisSystem.platform !== 'win32') {
      // Held still, the group starts nothing new while its descendants are looked up.
      if (!thisSystem.signal(-pid, 'SIGSTOP')) return;
      const family = groupWithDescendants(await listProcesses(thisSystem), pid);
      for (const target of [-pid, ...family]) thisSystem.signal(target, 'SIGKILL');
    }
    await this.#lease.release();
  }

  async #awaitEnd(): Promise<number | undefined> {
    const { child, exited, pid } = this.#lease;
    if (pid === undefined) {
      const error = await new Promise((resolve) => child.once('error', resolve));
      throw new OstrelError('unavailable', `The shell did not start: ${errorText(error)}`);
    }
    const closed = new Promise((resolve) => child.once('close', resolve));
    const code = await exited;
    await waitAtMost(streamsAfterExitMs, closed);
    for (const stream of child.stdio) stream?.destroy();
    return code;
  }
}

function launchOf(services: Services, command: string): Launch & { brokered?: boolean } {
  if (process.platform !== 'win32')
    return { file: existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh', args: ['-c', command] };
  const powershell = powershellCommand(command, services.outside.env);
  const broker = shellJobBroker(services);
  return broker ? { file: broker, args: brokerArgs(powershell), brokered: true } : powershell;
}

// On Windows the desktop broker can wrap one shell job, so that ending the broker ends all that the job started.

function shellJobBroker({ host, paths, outside }: Services): string | undefined {
  if (!host.app.packaged && outside.env.TAMSEL_SHELL_JOB_TEST !== '1') return undefined;
  const path = join(
    paths.resources.replace(/\.asar(?=[\\/]|$)/, '.asar.unpacked'),
    'broker',
    'TamselDesktopBroker.exe',
  );
  return existsSync(path) && brokerCapable(path) ? path : undefined;
}

function brokerArgs({ file, args }: Launch): string[] {
  return [mode, file, ...args];
}

function brokerCapable(path: string): boolean {
  const known = capable.get(path);
  if (known !== undefined) return known;
  const { status, stdout } = spawnSync(path, [mode, '--capability'], {
    cwd: dirname(path),
    stdio: ['ignore', 'pipe', 'ignore'],
    encoding: 'utf8',
    windowsHide: true,
    timeout: 3000,
    maxBuffer: 4096,
  });
  const answer = status === 0 && stdout.trim() === `tamsel-${mode}`;
  capable.set(path, answer);
  return answer;
}
