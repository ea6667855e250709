import { guardedAsync } from '../../../../machine/log/log.ts';
import type { Services } from '../../../services.ts';
import type { PosixShell } from './detect-posix-shell.ts';
import { detectPosixShell } from './detect-posix-shell.ts';

/** Looks for this PC's bash once in the life of the runtime. */
export class PosixShellProbe {
  #pending?: Promise<void>;
  #found?: PosixShell;

  constructor(private readonly services: Pick<Services, 'outside' | 'log'>) {}

  detect(): Promise<void> {
    this.#pending ??= guardedAsync(this.services.log, 'bash not looked for', async () => {
      this.#found = await detectPosixShell({ env: this.services.outside.env });
      if (this.#found && this.#found.gitBash !== 'ok') this.services.log.info('bash on this PC', { ...this.last() });
    });
    return this.#pending;
  }

  /** Nothing until the search has ended, and on other platforms than Windows. */
  last(): PosixShell | undefined {
    if (!this.#found) return undefined;
    const { command: _, ...facts } = this.#found;
    return facts;
  }
}
