import { fitName } from '../../../../machine/files/numbered-paths.ts';
import { windowsDevice } from '../../../../machine/files/safe-file-name.ts';

export const partEnding = '.tamsel-part';
/** What arrives from a phone lies in such a folder until it is whole. */
export const copyFolderPrefix = '.tamsel-copy-';

const maxChars = 1024;
/** Each PC makes these for itself, and git would run what lies in its own. */
const leftOut = new Set(['.git', 'node_modules', '.venv', '__pycache__']);
/** Where case doesn't count, "GIT~1" and ".G​it" are git's folder too. */
const invisible = /\p{Default_Ignorable_Code_Point}/gu;

/** Whether the path is one that every PC can have and may get. */
export function isProjectPath(path: string): boolean {
  if (path.length > maxChars || path.endsWith(partEnding)) return false;
  return path.split('/').every((name) => {
    const plain = name.normalize('NFKC').replace(invisible, '').toLowerCase();
    return (
      /^[^\\:*?"<>|\u0000-\u001f]+$/.test(name) &&
      !/[. ]$/.test(name) &&
      !windowsDevice.test(name) &&
      !leftOut.has(plain) &&
      !plain.startsWith(copyFolderPrefix) &&
      !/^git~\d/.test(plain)
    );
  });
}

export function copyBesideProject(path: string, label: string, nth: number): string {
  const name = path.slice(path.lastIndexOf('/') + 1);
  return path.slice(0, -name.length) + fitName(name, { mark: ` (${label}${nth > 1 ? ` ${nth}` : ''})` });
}
