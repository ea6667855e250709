import { closeSync, constants, existsSync, mkdirSync, openSync, rmSync, statSync } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { attempt } from '../../common/attempt.ts';
import type { WebTabRecord } from '../../common/desktop/web-tab-record.ts';
import { errorText, systemErrorCode } from '../../common/errors.ts';
import { numberedPaths } from '../../machine/files/numbered-paths.ts';
import { safeFileName } from '../../machine/files/safe-file-name.ts';
import type { WebDownload } from '../platform/web-tabs.ts';

type Saved = NonNullable<WebTabRecord['download']> & {
  /** Where the person finds it. */
  path: string;
  isPersons: boolean;
};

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
  log(line: string): void;
}

/** A page may save so many files by itself for each time that somebody uses it; it could fill the disk. */
const mostForOneUse = 30;

/** What the person saves from websites. Each tab shows its last one. */
export class Downloads {
  readonly #last = new Map<string, Saved>();
  readonly #begun = new Map<string, { usedAt: number; count: number }>();
  /** By tab, the site that was refused, and the one that may save as much as it likes. */
  readonly #refused = new Map<string, string>();
  readonly #allowed = new Map<string, string>();

  constructor(private readonly parts: Parts) {}

  /** The path to save it at. Where there is none, the person sees that it failed. */
  begin(id: string, { name, done }: Pick<WebDownload, 'name' | 'done'>): string | undefined {
    if (!this.#isWanted(id)) return undefined;
    const isPersons = this.parts.isPersons(id);
    let path: string;
    try {
      const folder = this.parts.workspace();
      if (!folder) throw new Error('The company has not started yet.');
      path = takeName(join(folder, 'downloads', 'personal'), safeFileName(name));
    } catch (error) {
      this.parts.log(`download refused: ${errorText(error)}`);
      this.#last.set(id, { name: safeFileName(name), state: 'failed', path: '', isPersons });
      this.parts.onChange();
      return undefined;
    }
    const saved: Saved = { name: basename(path), state: 'saving', path, isPersons };
    this.#last.set(id, saved);
    this.parts.onChange();
    void done
      .catch(() => 'failed' as const)
      .then(async (state) => {
        if (state === 'saved' && saved.isPersons) saved.path = await this.#alsoInDownloads(path);
        if (saved.path === path) saved.inWorkspace = true;
        saved.state = state;
        if (state === 'failed') attempt(() => statSync(path).size === 0 && rmSync(path));
        this.parts.onChange();
      });
    return path;
  }

  of(id: string): Pick<WebTabRecord, 'download' | 'refusedSite'> {
    const saved = this.#last.get(id);
    const refusedSite = this.#refused.get(id);
    return {
      ...(saved && { download: { name: saved.name, state: saved.state, inWorkspace: saved.inWorkspace } }),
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
    const saved = this.#last.get(from);
    if (saved?.state !== 'saving') return;
    saved.isPersons &&= this.parts.isPersons(to);
    this.#last.set(to, saved);
  }

  isSaving(id: string): boolean {
    return this.#last.get(id)?.state === 'saving';
  }

  async reveal(id: string): Promise<void> {
    const saved = this.#last.get(id);
    if (saved?.state === 'saved' && existsSync(saved.path)) await this.parts.reveal(saved.path);
  }

  forget(id: string): void {
    this.#last.delete(id);
    this.#begun.delete(id);
    this.#refused.delete(id);
    this.#allowed.delete(id);
  }

  /** A file of its own, since agents may change the one in the workspace. Where the disk can, both share their space until then. */
  async #alsoInDownloads(path: string): Promise<string> {
    const { downloads, log } = this.parts;
    if (!downloads) return path;
    try {
      await mkdir(downloads, { recursive: true });
      for (const place of numberedPaths(downloads, basename(path))) {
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
    return path;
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
