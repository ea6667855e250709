import { join } from 'node:path';
import { mebibyte } from '../../common/sizes.ts';
import { type Clock, systemClock } from '../../common/time/clock.ts';
import { cleanLogData } from './clean-log-data.ts';
import type { Log, LogFields, LogLevel } from './log.ts';
import { recentWarnings } from './recent-warnings.ts';
import { RotatingFile } from './rotating-file.ts';

interface RuntimeLogOptions {
  dir: string;
  fileName?: string;
  maxBytes?: number;
  /** How many old files stay. */
  keep?: number;
  level?: LogLevel;
  /** Also prints every entry, whatever its level. */
  console?: boolean;
  clock?: Clock;
}

const ranks: Record<LogLevel, number> = { debug: 10, info: 20, warn: 30, error: 40 };

/** One JSON line for each entry, written at once. Logging never fails its caller. */
export class RuntimeLog implements Log {
  /** Every text of an entry's fields passes it. The start puts the vault's masking here once there is a vault. */
  mask = (text: string) => text;
  readonly #file: RotatingFile;

  constructor(private readonly options: RuntimeLogOptions) {
    const { dir, fileName = 'runtime.log', maxBytes = 2 * mebibyte, keep = 3 } = options;
    this.#file = new RotatingFile(join(dir, fileName), maxBytes, keep);
  }

  readonly debug = this.#writer('debug');
  readonly info = this.#writer('info');
  readonly warn = this.#writer('warn');
  readonly error = this.#writer('error');

  /** The next entry opens the file again. */
  close(): void {
    this.#file.close();
  }

  #writer(level: LogLevel): Log[LogLevel] {
    return (message, fields) => {
      try {
        this.#write(level, message, fields);
      } catch {
        // The entry is lost; there is nowhere left to say so.
      }
    };
  }

  #write(level: LogLevel, msg: string, fields: LogFields | undefined): void {
    const { clock = systemClock, level: threshold = 'info' } = this.options;
    const isWritten = ranks[level] >= ranks[threshold];
    const isProblem = level === 'warn' || level === 'error';
    if (!isWritten && !isProblem && !this.options.console) return;
    const at = clock.now();
    const data = fields && cleanLogData(fields, this.mask);
    if (this.options.console) console[isProblem ? level : 'log']('%s', `[${level}] ${msg}`, ...(data ? [data] : []));
    if (isProblem) recentWarnings.add(at, level, msg, data);
    if (isWritten) this.#file.append(`${JSON.stringify({ t: new Date(at).toISOString(), level, msg, data })}\n`);
  }
}
