import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Row } from '../../../common/columns.ts';
import { isSharedPath } from '../../../runtime/sync/files/data/data-path.ts';
import { type SharedTable, sharedTables } from '../../../runtime/sync/shared-tables.ts';
import { fingerprint } from '../../support/folder-files.ts';
import type { RuntimeProcess } from '../../support/runtime-process.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import type { Host, Lab } from './lab.ts';

/** An agent that works here has no PC in its row, what it does now is nobody else's news, and each PC counts lines itself. */
const ofThisPc = ['device_id', 'status', 'read_seq'];
/** A PC takes the hashes of these once it needs them. What they say is compared row by row. */
const hashedLater = "'messages', 'tasks'";

/** A PC on a host of its own, whose cable can be pulled, whose clock can be wrong and which can lose its power. */
export class SyncedPc {
  readonly data = tempFolder();
  /** What lies in `projectsFolder` on this PC. */
  readonly projects = tempFolder();
  readonly #clock = join(tempFolder(), 'clock');
  #runtime?: RuntimeProcess;
  isCut = false;
  /** Its cable stays out until the end. */
  isAway = false;
  /** The sync kind that its version of the app does not know yet. */
  lacks = '';
  /** The folder in which an older version of the app is built, while this PC runs that. */
  version?: string;

  constructor(
    private readonly lab: Lab,
    readonly host: Host,
    /** Each PC has its projects at the same path. */
    private readonly projectsFolder: string,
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
      version: this.version,
      mount: { folder: this.projects, at: this.projectsFolder },
      env: {
        TAMSEL_UNKNOWN_SYNC_KIND: this.lacks,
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

  async update(): Promise<void> {
    this.lacks = '';
    this.version = undefined;
    await this.runtime.stop();
    await this.start();
  }

  leave(): void {
    if (!this.isCut) this.cable('out');
    this.isAway = true;
  }

  cable(way: 'in' | 'out'): void {
    if (way === 'out') this.lab.cut(this.host);
    else this.lab.plug(this.host);
    this.isCut = way === 'out';
  }

  /** What all PCs must hold alike: the hash of each record, and what it says. */
  records(): Record<string, string[]> {
    return this.runtime.withData((db) => ({
      data: filesIn(this.data).filter((file) => isSharedPath(file.slice(0, file.lastIndexOf(' ')))),
      projects: filesIn(this.projects),
      units: db
        .all(`SELECT kind, key, iif(kind IN (${hashedLater}), '', h) FROM sync_units WHERE NOT gone ORDER BY kind, key`)
        .map((row) => Object.values(row).join(' ')),
      ...Object.fromEntries(
        Object.entries<SharedTable>(sharedTables).map(([kind, { table = kind, key = 'id', ...columns }]) => {
          const own = new Set([...(columns.local ?? []), ...(columns.quiet ?? []), ...ofThisPc]);
          const sql = `SELECT * FROM ${table} WHERE ${key} IN (SELECT key FROM sync_units WHERE kind = ? AND NOT gone)`;
          return [
            kind,
            db
              .all(sql, [kind])
              .map((row) => textOf(row, own))
              .sort(),
          ];
        }),
      ),
    }));
  }
}

function filesIn(folder: string): string[] {
  return Object.entries(fingerprint(folder)).flatMap(([path, status]) => {
    const sha = status.split(' ').at(-1);
    return statSync(join(folder, path)).isFile() ? `${path} ${sha}` : [];
  });
}

function textOf(row: Row, without: ReadonlySet<string>): string {
  return JSON.stringify(Object.fromEntries(Object.entries(row).filter(([column]) => !without.has(column))));
}
