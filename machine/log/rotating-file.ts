import { closeSync, existsSync, fstatSync, mkdirSync, renameSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import { openSync, writeFileSync } from '../files/open-file.ts';

/** A file that is appended to and kept open. When it is full it becomes number 1 of `keep` old files. */
export class RotatingFile {
  #handle?: number;
  #size = 0;

  constructor(
    private readonly path: string,
    private readonly maxBytes: number,
    private readonly keep: number,
  ) {}

  append(line: string): void {
    const bytes = Buffer.from(line);
    let handle = this.#handle ?? this.#open();
    if (this.#size > 0 && this.#size + bytes.length > this.maxBytes) handle = this.#rotate();
    writeFileSync(handle, bytes);
    this.#size += bytes.length;
  }

  close(): void {
    const handle = this.#handle;
    this.#handle = undefined;
    if (handle !== undefined) closeSync(handle);
  }

  #open(): number {
    mkdirSync(dirname(this.path), { recursive: true, mode: 0o700 });
    this.#handle = openSync(this.path, 'a', 0o600);
    this.#size = fstatSync(this.#handle).size;
    return this.#handle;
  }

  #rotate(): number {
    this.close();
    rmSync(this.#numbered(this.keep), { force: true });
    for (let age = this.keep - 1; age >= 0; age--) {
      if (existsSync(this.#numbered(age))) renameSync(this.#numbered(age), this.#numbered(age + 1));
    }
    return this.#open();
  }

  #numbered(age: number): string {
    return age === 0 ? this.path : this.path.replace(/(\.log)?$/, `.${age}$1`);
  }
}
