import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { attempt } from '../../../common/attempt.ts';
import { writeFileSync } from '../../../machine/files/open-file.ts';
import { skillFileIn } from './skill-file.ts';
import { isDocumentFile, mayLieBesideSkill, refuseLinkedParents, refuseUnsafeSkillPath } from './skill-paths.ts';

export interface SkillDocument {
  /** Relative to the skill's folder, with "/". */
  file: string;
  text: string;
}

interface FolderToInstall {
  /** No link may lie between this folder and the target. */
  base: string;
  target: string;
  text: string;
  documents: readonly SkillDocument[];
  replace: boolean;
}

/** Builds the folder beside its place and moves it in whole. When that fails, what was there stays. */
export function installSkillFolder({ base, target, text, documents, replace }: FolderToInstall): void {
  refuseLinkedParents(base, target);
  if (!replace && existsSync(target)) throw new Error('That skill folder already exists. Nothing was replaced.');
  mkdirSync(dirname(target), { recursive: true });
  const staging = mkdtempSync(join(dirname(target), '.skill-install-'));
  const [fresh, old] = [join(staging, 'new'), join(staging, 'old')];
  try {
    writeNewFile(skillFileIn(fresh), text);
    for (const document of documents) writeDocument(fresh, document);
    if (replace) renameSync(target, old);
    renameSync(fresh, target);
  } catch (error) {
    if (existsSync(old)) attempt(() => renameSync(old, target));
    // Where the old copy could not be moved back, the staging folder is all that holds it.
    if (!existsSync(old)) rmSync(staging, { recursive: true, force: true });
    throw error;
  }
  rmSync(staging, { recursive: true, force: true });
}

function writeDocument(folder: string, { file, text }: SkillDocument): void {
  refuseUnsafeSkillPath(file);
  if (!isDocumentFile(file) || !mayLieBesideSkill(file)) throw new Error('Invalid skill document.');
  writeNewFile(join(folder, file), text);
}

/** Fails where a file or a link is already. */
export function writeNewFile(path: string, text: string): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text, { flag: 'wx' });
}
