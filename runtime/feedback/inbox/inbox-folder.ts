import { existsSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { batchesOf } from '../../../common/batches.ts';
import { OstrelError } from '../../../common/errors.ts';
import {
  imageExtensions,
  isReportId,
  type ReportImageMime,
  reportLifeMs,
} from '../../../common/feedback/feedback-report.ts';
import { isPlainObject, tryParseJson } from '../../../common/json.ts';
import type { InboxReport } from '../../../common/records/inbox-report.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { readFile } from '../../../machine/files/open-file.ts';
import { writeBytesAtomic, writeFileAtomic } from '../../../machine/files/write-file-atomic.ts';
import type { OpenedReport } from './read-opened-report.ts';

export const maxUnreadable = 20;

/** The opened reports, one JSON file each with its images and files beside it. */
export class InboxFolder {
  readonly #unreadable: string;

  constructor(private readonly folder: string) {
    this.#unreadable = join(folder, 'unreadable');
  }

  /** Stored here, deleted here, or kept aside. */
  knows(id: string): boolean {
    const places = [this.#path(`${id}.json`), this.#path(`${id}.gone`), join(this.#unreadable, `${id}.otb`)];
    return places.some((path) => existsSync(path));
  }

  /** The record last, so that a report is there only when all of it is. */
  store({ record, images, files }: OpenedReport): void {
    for (const [index, bytes] of images.entries()) writeBytesAtomic(this.#path(imageName(record, index)), bytes);
    for (const [index, bytes] of files.entries()) writeBytesAtomic(this.#path(fileName(record, index)), bytes);
    this.write(record);
  }

  write(record: InboxReport): void {
    writeFileAtomic(this.#path(`${record.id}.json`), `${JSON.stringify(record, null, 2)}\n`);
  }

  /** The newest received first. A record that cannot be read is left out. */
  async records(): Promise<InboxReport[]> {
    const ids = this.#names().flatMap((name) => (name.endsWith('.json') ? name.slice(0, -5) : []));
    const records: InboxReport[] = [];
    for (const batch of batchesOf(ids, 50)) {
      records.push(...(await Promise.all(batch.map((id) => this.read(id)))).filter((record) => record !== undefined));
    }
    return records.sort((a, b) => b.receivedAt - a.receivedAt || b.createdAt - a.createdAt);
  }

  async read(id: string): Promise<InboxReport | undefined> {
    const text = isReportId(id) ? await readFile(this.#path(`${id}.json`), 'utf8').catch(() => '') : '';
    const stored = tryParseJson(text);
    if (!isPlainObject(stored) || stored.id !== id || typeof stored.text !== 'string') return undefined;
    // Earlier versions kept a recording, which is gone, and a single image under a name of its own.
    const { audio, screenshot, ...record } = stored;
    return { ...(isPlainObject(screenshot) && { images: [screenshot] }), ...record } as unknown as InboxReport;
  }

  async image(id: string, index: number): Promise<{ mime: ReportImageMime; dataBase64: string }> {
    const record = await this.read(id);
    const image = record?.images?.[index];
    const dataBase64 = image && (await this.#base64(imageName(record, index)));
    if (!dataBase64) throw new OstrelError('not_found', 'This report has no such image.');
    return { mime: image.mime, dataBase64 };
  }

  async file(id: string, index: number): Promise<{ name: string; mime: string; dataBase64: string }> {
    const record = await this.read(id);
    const file = record?.files?.[index];
    const dataBase64 = file && (await this.#base64(fileName(record, index)));
    if (!dataBase64) throw new OstrelError('not_found', 'This report has no such file.');
    return { name: file.name, mime: file.mime, dataBase64 };
  }

  delete(id: string): void {
    for (const name of this.#names()) if (name.startsWith(`${id}.`)) rmSync(this.#path(name), { force: true });
  }

  /** Keeps a report that was deleted or passed over from coming back while its letter may still be in the store. */
  markGone(id: string): void {
    writeFileAtomic(this.#path(`${id}.gone`), '');
  }

  keepUnreadable(id: string, sealed: Uint8Array): void {
    writeBytesAtomic(join(this.#unreadable, `${id}.otb`), sealed);
  }

  unreadableCount(): number {
    return this.#unreadableLetters().length;
  }

  /** Deletes old letters that could not be opened, and marks that nothing needs any more. */
  prune(now: number): void {
    for (const [index, { path, at }] of this.#unreadableLetters().entries()) {
      if (index >= maxUnreadable || now - at >= reportLifeMs) rmSync(path, { force: true });
    }
    for (const name of this.#names().filter((name) => name.endsWith('.gone'))) {
      const at = fileTime(this.#path(name));
      if (at !== undefined && now - at >= reportLifeMs + dayMs) rmSync(this.#path(name), { force: true });
    }
  }

  /** The newest first. */
  #unreadableLetters(): { path: string; at: number }[] {
    return (attempt(() => readdirSync(this.#unreadable)) ?? [])
      .filter((name) => name.endsWith('.otb'))
      .map((name) => join(this.#unreadable, name))
      .map((path) => ({ path, at: fileTime(path) ?? 0 }))
      .sort((a, b) => b.at - a.at);
  }

  #names(): string[] {
    return attempt(() => readdirSync(this.folder)) ?? [];
  }

  #base64(name: string): Promise<string> {
    return readFile(this.#path(name), 'base64').catch(() => '');
  }

  #path(name: string): string {
    return join(this.folder, name);
  }
}

function imageName({ id, images }: InboxReport, index: number): string {
  const extension = imageExtensions[images?.[index]?.mime ?? 'image/png'];
  return index === 0 ? `${id}.${extension}` : `${id}.${index + 1}.${extension}`;
}

function fileName({ id }: InboxReport, index: number): string {
  return `${id}.f${index + 1}.bin`;
}

function fileTime(path: string): number | undefined {
  return attempt(() => statSync(path).mtimeMs);
}
