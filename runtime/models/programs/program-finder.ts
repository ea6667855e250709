import { win32 } from 'node:path';
import type { Clock } from '../../../common/time/clock.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import type { CliExecutable } from '../../engines/cli/run-cli.ts';
import type { Services } from '../../services.ts';
import { freshWindowsPath } from './fresh-windows-path.ts';
import { diskFiles } from './program-files.ts';
import { type Machine, programPlaces } from './program-places.ts';

type Found = Promise<CliExecutable | undefined>;

const missKeptMs = minuteMs;

/** Where outside programs are installed. Installers often choose places that are not on the runtime's PATH. */
export class ProgramFinder {
  readonly #answers = new Map<string, { found: Found; missedAt?: number }>();

  constructor(
    private readonly machine: Machine,
    private readonly clock: Clock,
    private readonly freshPath: () => Promise<string | undefined>,
  ) {}

  /** A program that was found stays found; a miss is searched again after a minute. */
  find(name: string, { force = false } = {}): Found {
    const known = this.#answers.get(name);
    if (known && !force && this.clock.now() - (known.missedAt ?? Infinity) < missKeptMs) return known.found;
    const answer: { found: Found; missedAt?: number } = {
      found: this.#locate(name, force).then((program) => {
        if (!program) answer.missedAt = this.clock.now();
        return program;
      }),
    };
    this.#answers.set(name, answer);
    return answer.found;
  }

  clear(): void {
    this.#answers.clear();
  }

  async #locate(name: string, force: boolean): Found {
    const { platform, files } = this.machine;
    const onWindows = platform === 'win32';
    const freshPath = onWindows && force ? await this.freshPath() : undefined;
    for (const path of new Set(await programPlaces(this.machine, name, freshPath))) {
      if ((await files.changedAt(path)) === undefined || !(onWindows || (await files.isExecutable(path)))) continue;
      const isShim = onWindows && path.endsWith('.cmd');
      const target = isShim ? await this.#behindShim(path, name, force) : undefined;
      if (target || !isShim || name === 'npm') return target ?? { command: path, prefixArgs: [], path };
    }
    return undefined;
  }

  /** A batch file cannot be started without a shell, so the program that npm's shim names is started instead. */
  async #behindShim(path: string, name: string, force: boolean): Found {
    const { files } = this.machine;
    for (const [, relative = ''] of (await files.head(path)).matchAll(/"%(?:~dp0|dp0%)\\([^"]+)"/gi)) {
      const target = win32.join(win32.dirname(path), relative);
      // A shim names the node beside it before its own script.
      if (name !== 'node' && /^node\.exe$/i.test(relative)) continue;
      if ((await files.changedAt(target)) === undefined) continue;
      if (/\.exe$/i.test(target)) return { command: target, prefixArgs: [], path };
      const node = name !== 'node' && /\.[cm]?js$/i.test(target) && (await this.find('node', { force }));
      if (node) return { command: node.command, prefixArgs: [...node.prefixArgs, target], path };
    }
    return undefined;
  }
}

export function buildProgramFinder({ outside, clock, supervisor }: Services): ProgramFinder {
  const machine = { platform: process.platform, env: outside.env, home: outside.home, files: diskFiles };
  return new ProgramFinder(machine, clock, () => freshWindowsPath(supervisor, outside.env));
}
