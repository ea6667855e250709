import { skillFileName } from '../../../../common/records/skill.ts';
import { isDocumentFile, mayLieBesideSkill, refuseUnsafeSkillPath } from '../skill-paths.ts';
import { refuseSecretSkill } from './secret-kind.ts';

/** Gets at most that many bytes. */
export type FetchBytes = (url: URL, maxBytes: number) => Promise<Buffer>;

interface ListedFile {
  path: string;
  /** As its source declares it. */
  size: number;
  read(maxBytes: number): Promise<Uint8Array> | Uint8Array;
}

export const maxSkillPaths = 32;

/** The files and folders of a skill that is being downloaded. Each name is checked before anything is read. */
export class SkillListing {
  readonly kept: ListedFile[] = [];
  readonly skipped: string[] = [];
  readonly #paths = new Set<string>();
  /** By their lower case, as a disk that ignores case would have them. */
  readonly #places = new Map<string, { spelling: string; isFolder: boolean }>();

  addFolder(path: string): void {
    this.#register(path, true);
  }

  /** Without `read` it is no plain file. */
  addFile(path: string, size: number, read?: ListedFile['read']): void {
    this.#register(path, false);
    const isWanted = path === skillFileName || (isDocumentFile(path) && mayLieBesideSkill(path));
    if (read && isWanted) this.kept.push({ path, size, read });
    else this.skipped.push(path);
  }

  #register(path: string, isFolder: boolean): void {
    refuseUnsafeSkillPath(path);
    refuseSecretSkill(path);
    if (this.#paths.has(path.toLowerCase())) throw new Error('Skill contains duplicate file or directory names.');
    this.#paths.add(path.toLowerCase());
    if (this.#paths.size > maxSkillPaths) throw new Error('Skill has too many files or directories.');
    const parts = path.split('/');
    for (let depth = 1; depth <= parts.length; depth++) {
      const place = { spelling: parts.slice(0, depth).join('/'), isFolder: isFolder || depth < parts.length };
      const known = this.#places.get(place.spelling.toLowerCase()) ?? place;
      if (known.spelling !== place.spelling || known.isFolder !== place.isFolder) {
        throw new Error('Skill contains conflicting file paths.');
      }
      this.#places.set(place.spelling.toLowerCase(), place);
    }
  }
}
