import { mkdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { systemErrorCode } from '../../../common/errors.ts';
import { writeFile } from '../../../machine/files/open-file.ts';
import { guardedAsync, type Log } from '../../../machine/log/log.ts';

const disk = { mkdir, writeFile, rename, rm };

/** Windows refuses a rename while a reader has the file open. */
const busyCodes = ['EPERM', 'EBUSY', 'EACCES'];
const renamePausesMs = [50, 100];

/** `next-due.json` tells the desktop side when the runtime is needed next. Null stands for never. */
export class NextDueFile {
  readonly #file: string;
  readonly #temp: string;
  readonly #io: typeof disk;
  readonly #log: Log;
  #written?: number | null;
  #pending?: number | null;
  #drain?: Promise<void>;

  constructor(dataFolder: string, { io = disk, log }: { io?: typeof disk; log: Log }) {
    this.#file = join(dataFolder, 'next-due.json');
    this.#temp = `${this.#file}.tmp`;
    this.#io = io;
    this.#log = log;
  }

  /** Of the times reported during a write only the last is written after it. */
  report(at: number | undefined): void {
    const value = at === undefined ? null : Math.round(at);
    if (!this.#drain && value === this.#written) return;
    this.#pending = value;
    this.#drain ??= this.#writePending();
  }

  async flush(): Promise<void> {
    while (this.#drain) await this.#drain;
  }

  async settle(): Promise<void> {
    await this.flush();
    await guardedAsync(this.#log, 'next-due temp file not removed', () => this.#io.rm(this.#temp, { force: true }));
  }

  async #writePending(): Promise<void> {
    while (this.#pending !== undefined) {
      const value = this.#pending;
      this.#pending = undefined;
      if (value !== this.#written) await guardedAsync(this.#log, 'next-due file not written', () => this.#write(value));
    }
    this.#drain = undefined;
  }

  async #write(at: number | null): Promise<void> {
    await this.#io.mkdir(dirname(this.#file), { recursive: true });
    try {
      await this.#io.writeFile(this.#temp, `${JSON.stringify({ at })}\n`);
      await this.#moveIntoPlace(renamePausesMs);
      this.#written = at;
    } catch (error) {
      await this.#io.rm(this.#temp, { force: true });
      throw error;
    }
  }

  async #moveIntoPlace([pauseMs, ...laterPauses]: number[]): Promise<void> {
    try {
      await this.#io.rename(this.#temp, this.#file);
    } catch (error) {
      if (pauseMs === undefined || !busyCodes.includes(systemErrorCode(error) ?? '')) throw error;
      await sleep(pauseMs);
      await this.#moveIntoPlace(laterPauses);
    }
  }
}
