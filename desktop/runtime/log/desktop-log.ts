import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { firstChars, oneLine } from '../../../common/text/cut-text.ts';
import { type Clock, systemClock } from '../../../common/time/clock.ts';
import { RotatingFile } from '../../../machine/log/rotating-file.ts';

interface DesktopLogOptions {
  /** The company's `logs` folder. */
  dir: string;
  /** Everything goes to standard error too. */
  echo: boolean;
  clock?: Clock;
}

const maxChars = 1_000;

/** `main.log`: what the desktop process did, and what the runtime printed. Logging never fails its caller. */
export class DesktopLog {
  readonly #file: RotatingFile;

  constructor(private readonly options: DesktopLogOptions) {
    this.#file = new RotatingFile(join(options.dir, 'main.log'), 2 * mebibyte, 1);
  }

  /** Written when it returns, so also right before the process ends. */
  line(text: string): void {
    const { clock = systemClock } = this.options;
    this.append(`${new Date(clock.now()).toISOString()} [main] ${firstChars(oneLine(text), maxChars)}\n`);
  }

  /** Text as it is. */
  append(text: string): void {
    if (this.options.echo) attempt(() => process.stderr.write(text));
    attempt(() => this.#file.append(text));
  }

  /** A later line opens the file again. */
  close(): void {
    attempt(() => this.#file.close());
  }
}
