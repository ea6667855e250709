import { closeSync, constants, existsSync, mkdirSync, openSync, rmSync, statSync } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import type { WebDownloadRecord, WebTabRecord } from '../../common/desktop/web-tab-record.ts';
import { errorText, OstrelError, systemErrorCode } from '../../common/errors.ts';
import { numberedPaths } from '../../machine/files/numbered-paths.ts';
import { safeFileName } from '../../machine/files/safe-file-name.ts';
import type { WebDownload } from '../platform/web-tabs.ts';

interface Saved {
  record: WebDownloadRecord;
  /** The tab that shows it. */
  tab: string;
  /** Where the person finds it. */
  path: string;
  isPersons: boolean;
}

interface Parts {
  /** Where agents find what the person downloads; unknown until the runtime has said it. */
  workspace(): string | undefined;
  /** The person's own, where all else that they save lies. */
  downloads?: string;
  /** When somebody last pressed or entered something in the tab; 0 for never. */
  usedAt(id: string): number;
  /** Nobody else has pressed or entered anything there since the person did. */
  isPersons(id: string): boolean;
  /** The host that the tab shows. */
  siteOf(id: string): string;
  reveal(path: string): Promise<void>;
  onChange(): void;
  onEnd(download: WebDownloadRecord): void;
  log(line: string): void;
}

/** A page may save so many files by itself for each time that somebody uses it; it could fill the disk. */
const mostForOneUse = 30;

/** What the person saves from websites. Each tab shows its last one, and the end of each is told. */
export class Downloads {
  /** All since the app began, by their number. */
  readonly #files: Saved[] = [];
  readonly #last = new Map<string, Saved>();
  readonly #begun = new Map<string, { usedAt: number; count: number }>();
  /** By tab, the site that was refused, and the one that may save as much as it likes. */
  readonly #refused = new Map<string, string>();
  readonly #allowed = new Map<string, string>();

  constructor(private readonly parts: Parts) {}

  /** The path to save it at. Where there is none, the person sees that it failed. */
  begin(id: string, { name, done }: Pick<WebDownload, 'name' | 'done'>): string | undefined {
    if (!this.#isWanted(id)) return undefined;
    const wanted = safeFileName(name);
    const record: WebDownloadRecord = { file: this.#files.length, name: wanted, state: 'saving' };
    const saved: Saved = { record, tab: id, path: '', isPersons: this.parts.isPersons(id) };
    this.#files.push(saved);
    this.#last.set(id, saved);
    try {
      const folder = this.parts.workspace();
      if (!folder) throw new Error('The company has not started yet.');
      saved.path = takeName(join(folder, 'downloads', 'personal'), wanted);
    } catch (error) {
      this.parts.log(`download refused: ${errorText(error)}`);
      this.#end(saved, 'failed');
      return undefined;
    }
    const { path } = saved;
    record.name = basename(path);
    this.parts.onChange();
    void done
      .catch(() => 'failed' as const)
      .then(async (state) => {
        if (state === 'saved' && saved.isPersons) saved.path = (await this.#copyToDownloads(path, wanted)) ?? path;
        if (state === 'failed') attempt(() => statSync(path).size === 0 && rmSync(path));
        record.name = basename(saved.path);
        record.inWorkspace = saved.path === path;
        this.#end(saved, state);
      });
    return path;
  }

  #end({ record }: Saved, state: 'saved' | 'failed'): void {
    record.state = state;
    this.parts.onEnd({ ...record });
    this.parts.onChange();
  }

  of(id: string): Pick<WebTabRecord, 'download' | 'refusedSite'> {
    const saved = this.#last.get(id);
    const refusedSite = this.#refused.get(id);
    return {
      ...(saved && { download: { ...saved.record } }),
      ...(refusedSite !== undefined && { refusedSite }),
    };
  }

  /** The person lets the refused site save on. */
  allow(id: string): void {
    const site = this.#refused.get(id);
    if (site === undefined) return;
    this.#refused.delete(id);
    this.#allowed.set(id, site);
    this.parts.onChange();
  }

  /** The first tab closes by itself, and what it still saves is seen at the one that opened it. */
  passOn(from: string, to: string): void {
    for (const saved of this.#savingOf(from)) {
      saved.tab = to;
      saved.isPersons &&= this.parts.isPersons(to);
      this.#last.set(to, saved);
    }
  }

  isSaving(id: string): boolean {
    return this.#savingOf(id).length > 0;
  }

  async reveal(file: number): Promise<void> {
    const saved = this.#files[file];
    if (saved?.record.state !== 'saved') return;
    if (!existsSync(saved.path)) throw new OstrelError('not_found', `${saved.record.name} is no longer there.`);
    await this.parts.reveal(saved.path);
  }

  forget(id: string): void {
    this.#last.delete(id);
    this.#begun.delete(id);
    this.#refused.delete(id);
    this.#allowed.delete(id);
  }

  #savingOf(id: string): Saved[] {
    return this.#files.filter(({ tab, record }) => tab === id && record.state === 'saving');
  }

  /** A file of its own, since agents may change the one in the workspace. Where the disk can, both share their space until then. */
  async #copyToDownloads(path: string, name: string): Promise<string | undefined> {
    const { downloads, log } = this.parts;
    if (!downloads) return undefined;
    try {
      await mkdir(downloads, { recursive: true });
      for (const place of numberedPaths(downloads, name)) {
        const isTaken = await copyFile(path, place, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE).then(
          () => false,
          (error) => {
            if (systemErrorCode(error) === 'EEXIST') return true;
            throw error;
          },
        );
        if (!isTaken) return place;
      }
    } catch (error) {
      log(`not put into Downloads: ${errorText(error)}`);
    }
    return undefined;
  }

  #isWanted(id: string): boolean {
    const site = this.parts.siteOf(id);
    if (this.#allowed.get(id) === site) return true;
    const usedAt = this.parts.usedAt(id);
    const before = this.#begun.get(id);
    const count = before?.usedAt === usedAt ? before.count + 1 : 1;
    this.#begun.set(id, { usedAt, count });
    if (count <= mostForOneUse) return true;
    if (this.#refused.get(id) !== site) {
      this.#refused.set(id, site);
      this.parts.onChange();
    }
    return false;
  }
}

/** An empty file holds the place: an agent may write one of that name while the download runs. */
function takeName(folder: string, name: string): string {
  mkdirSync(folder, { recursive: true });
  for (const path of numberedPaths(folder, name)) {
    try {
      closeSync(openSync(path, 'wx'));
      return path;
    } catch (error) {
      if (systemErrorCode(error) !== 'EEXIST') throw error;
    }
  }
  throw new Error('No name is free.');
}
