import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Row } from '../../../common/columns.ts';
import { sharedTables } from '../../../runtime/sync/shared-tables.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import type { Host, Lab } from './lab.ts';

/** A PC on a host of its own, whose cable can be pulled, whose clock can be wrong and which can lose its power. */
export class SyncedPc {
  readonly data = tempFolder();
  readonly #clock = join(tempFolder(), 'clock');
  #runtime?: RuntimeProcess;
  isCut = false;

  constructor(
    private readonly lab: Lab,
    readonly host: Host,
  ) {
    this.setClock(0);
  }

  get runtime(): RuntimeProcess {
    if (!this.#runtime) throw new Error(`${this.host} is off`);
    return this.#runtime;
  }

  setClock(minutes: number): void {
    writeFileSync(this.#clock, `${minutes < 0 ? '-' : '+'}${Math.abs(minutes)}m`);
  }

  async start(): Promise<void> {
    this.#runtime = await this.lab.launch(this.host, {
      data: this.data,
      env: {
        LD_PRELOAD: '/usr/lib/x86_64-linux-gnu/faketime/libfaketime.so.1',
        FAKETIME_TIMESTAMP_FILE: this.#clock,
        FAKETIME_NO_CACHE: '1',
        FAKETIME_DONT_FAKE_MONOTONIC: '1',
      },
    });
  }

  /** The power is cut, and comes back. */
  async crash(): Promise<void> {
    await this.runtime.stop('SIGKILL');
    await this.start();
  }

  cable(way: 'in' | 'out'): void {
    if (way === 'out') this.lab.cut(this.host);
    else this.lab.plug(this.host);
    this.isCut = way === 'out';
  }

  /** Every row of the shared tables, without what is of this PC alone. */
  records(): Record<string, string[]> {
    return this.runtime.withData((db) =>
      Object.fromEntries(
        Object.entries(sharedTables).flatMap(([name, { key = 'id', quiet = [], parts = {} }]) => [
          [name, db.all(`SELECT * FROM ${name} ORDER BY ${key}`).map((row) => textOf(row, quiet))],
          ...Object.entries(parts).map(([table, part]) => [
            table,
            db
              .all(`SELECT * FROM ${table}`)
              .map((row) => textOf(row, part.quiet ?? []))
              .sort(),
          ]),
        ]),
      ),
    );
  }
}

function textOf(row: Row, quiet: readonly string[]): string {
  return JSON.stringify(Object.fromEntries(Object.entries(row).filter(([column]) => !quiet.includes(column))));
}
