import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { writeNewFile } from '../install-skill-folder.ts';
import { hasLinkBelow, isDocumentFile, isSafeSkillPath, mayLieBesideSkill } from '../skill-paths.ts';
import { stripInvisible } from '../strip-invisible.ts';

interface CarriedFiles {
  carried: string[];
  /** Of each script as it was written. */
  sha256?: Record<string, string>;
  leftOut: { file: string; why: 'script' | 'not written' | 'not read' }[];
}

/** Copies a library entry's files into a skill's folder. It replaces no file, and none that fails ends it. */
export async function carryLibraryFiles(
  files: readonly string[],
  read: (file: string) => Promise<string>,
  folder: string,
  withScripts: boolean,
): Promise<CarriedFiles> {
  const result: CarriedFiles = { carried: [], leftOut: [] };
  const carry = async (file: string) => {
    const isScript = !isDocumentFile(file);
    if (isScript && !withScripts) return 'script';
    if (!libraryTarget(folder, file)) return 'not written';
    const fetched = await read(file).catch(() => undefined);
    if (fetched === undefined) return 'not read';
    const { text } = stripInvisible(fetched);
    // Asked again, since a link may have been laid while the file was on its way.
    const target = libraryTarget(folder, file);
    if (!target) return 'not written';
    try {
      writeNewFile(target, text);
    } catch {
      return 'not written';
    }
    if (isScript) result.sha256 = { ...result.sha256, [file]: sha256Hex(text) };
    return undefined;
  };
  for (const file of files) {
    const why = await carry(file);
    if (why) result.leftOut.push({ file, why });
    else result.carried.push(file);
  }
  return result;
}

function libraryTarget(folder: string, file: string): string | undefined {
  if (!isSafeSkillPath(file) || !mayLieBesideSkill(file)) return undefined;
  const target = join(folder, file);
  return existsSync(target) || hasLinkBelow(folder, target) ? undefined : target;
}
