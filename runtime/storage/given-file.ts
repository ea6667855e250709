import {
  appendFileSync,
  type BigIntStats,
  closeSync,
  existsSync,
  openSync,
  readFileSync,
  readSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import { OstrelError, throwBadRequest } from '../../common/errors.ts';
import { writeInto } from '../../machine/files/move-into-place.ts';
import { type DataPaths, databaseFile } from './data-paths.ts';

/**
 * A file whose path others have named: an agent, a line, a project, an app, another PC. It is no text, so that nothing but
 * its own methods opens it. They refuse the files that this process holds a lock on, since closing one drops the lock, and
 * whatever is no regular file: a pipe may keep its reader waiting for ever.
 */
export class GivenFile {
  readonly #paths: Pick<DataPaths, 'data'>;
  readonly #path: string;

  constructor(paths: Pick<DataPaths, 'data'>, path: string) {
    this.#paths = paths;
    this.#path = path;
  }

  /** Whether it is one that this process holds a lock on, under whatever name. */
  get isHeld(): boolean {
    const file = statOf(this.#path);
    if (!file) return false;
    const database = databaseFile(this.#paths);
    return [join(this.#paths.data, 'runtime.lock'), database, `${database}-wal`, `${database}-shm`]
      .map(statOf)
      .some((held) => held?.ino === file.ino && held.dev === file.dev);
  }

  refuseHeld(): void {
    if (!this.isHeld) return;
    const text = `${this.#path} is part of the running company's database and cannot be opened here.`;
    throw new OstrelError('forbidden', text);
  }

  /** For what opens a file by its path. Throws when this one must not be opened. */
  checkedPath(maxBytes = Infinity): string {
    const stats = attempt(() => statSync(this.#path, { throwIfNoEntry: false }));
    if (stats && !stats.isFile()) throwBadRequest(`${this.#path} is not a regular file.`);
    this.refuseHeld();
    if (stats && stats.size > maxBytes) throwBadRequest(`${this.#path} is too large to be read here.`);
    return this.#path;
  }

  /** To read from. */
  async open(): Promise<FileHandle> {
    return open(this.checkedPath());
  }

  async read(maxBytes: number): Promise<Buffer> {
    const file = await open(this.checkedPath(maxBytes));
    try {
      return await file.readFile();
    } finally {
      await file.close();
    }
  }

  readNow(maxBytes: number): Buffer {
    return readFileSync(this.checkedPath(maxBytes));
  }

  /** At most `maxBytes` from the file's start. */
  async readStart(maxBytes: number): Promise<Buffer> {
    const file = await this.open();
    try {
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(maxBytes), 0, maxBytes, 0);
      return buffer.subarray(0, bytesRead);
    } finally {
      await file.close();
    }
  }

  readStartNow(maxBytes: number): Buffer {
    const file = openSync(this.checkedPath(), 'r');
    try {
      const bytes = Buffer.allocUnsafe(maxBytes);
      return bytes.subarray(0, readSync(file, bytes, 0, maxBytes, 0));
    } finally {
      closeSync(file);
    }
  }

  /** Over what it holds, so that it keeps its rights and its other names. */
  write(bytes: Buffer): void {
    const path = this.checkedPath();
    if (existsSync(path)) writeInto(path, bytes);
    else writeFileSync(path, bytes);
  }

  append(bytes: Buffer): void {
    appendFileSync(this.checkedPath(), bytes);
  }

  /** Throws when something stands there. */
  create(bytes: Buffer): void {
    writeFileSync(this.#path, bytes, { flag: 'wx' });
  }
}

function statOf(path: string): BigIntStats | undefined {
  return attempt(() => statSync(path, { bigint: true, throwIfNoEntry: false }));
}
