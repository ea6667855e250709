import { basename, join, resolve } from 'node:path';
import type { SkillInfo } from '../../../common/records/skill.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { sha256Hex } from '../../../machine/encodings.ts';
import { readTextCapped } from '../../../machine/files/read-text-capped.ts';
import type { ReadProblem } from '../../../machine/files/read-text-file.ts';
import { sigOf } from '../../../machine/files/read-text-file.ts';
import type { Services } from '../../services.ts';
import { folderNames } from './folder-names.ts';
import type { SkillFile } from './skill-file.ts';
import { parseSkillFile, skillFileIn } from './skill-file.ts';
import type { SkillRoot } from './skill-roots.ts';
import { skillRoots } from './skill-roots.ts';
import { summarizeMarkdown } from './summarize-markdown.ts';

export const maxSkillFileBytes = mebibyte;

const cacheMs = 3000;

/** A `SKILL.md` of the registry's roots, or why it cannot be used. */
export function readSkillFile(folder: string): (SkillFile & { mtime: number }) | ReadProblem {
  const read = readTextCapped(skillFileIn(folder), maxSkillFileBytes);
  return typeof read === 'string' ? read : { ...parseSkillFile(read.text), mtime: read.mtime };
}

/** Every copy of every skill on disk, in the order of the roots. An edit by hand shows within seconds. */
export class SkillCopies {
  #checkedAt = -Infinity;
  #signature?: string;
  #copies: readonly SkillInfo[] = [];

  constructor(private readonly services: Services) {}

  all(): readonly SkillInfo[] {
    const now = this.services.clock.now();
    if (Math.abs(now - this.#checkedAt) < cacheMs) return this.#copies;
    const roots = skillRoots(this.services).map((root) => ({ root, found: skillFoldersIn(root.folder) }));
    const signature = roots.flatMap(({ found }) => found.map(({ path, sig }) => `${path}@${sig}`)).join('|');
    if (signature !== this.#signature) this.#copies = roots.flatMap(({ root, found }) => this.#read(root, found));
    this.#signature = signature;
    this.#checkedAt = now;
    return this.#copies;
  }

  /** The next read looks whether a file has changed. */
  invalidate(): void {
    this.#checkedAt = -Infinity;
  }

  /** The next read takes every file anew. */
  drop(): void {
    this.invalidate();
    this.#signature = undefined;
  }

  #read({ folder: _, ...ofRoot }: SkillRoot, found: { path: string }[]): SkillInfo[] {
    const byName = new Map<string, SkillInfo>();
    for (const { path } of found) {
      const skill = readSkillFile(path);
      if (typeof skill === 'string') {
        this.services.log.warn('skill could not be read', { file: skillFileIn(path), error: skill });
        continue;
      }
      const name = skill.name || basename(path);
      if (byName.has(name)) continue;
      byName.set(name, {
        id: sha256Hex(resolve(skillFileIn(path))),
        name,
        description: skill.description || summarizeMarkdown(skill.body),
        path,
        modes: skill.modes,
        updatedAt: skill.mtime,
        ...ofRoot,
        ...(skill.always && { always: true }),
      });
    }
    return [...byName.values()];
  }
}

function skillFoldersIn(root: string): { path: string; sig: string }[] {
  return folderNames(root).flatMap((name) => {
    const path = join(root, name);
    const sig = sigOf(skillFileIn(path));
    return sig ? { path, sig } : [];
  });
}
