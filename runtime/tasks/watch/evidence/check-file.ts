import type { Stats } from 'node:fs';
import { posix, win32 } from 'node:path';
import { fileURLToPath } from 'node:url';
import { byteSizeText, mebibyte } from '../../../../common/sizes.ts';
import type { Finding } from './evidence-targets.ts';

export interface FileSystem {
  /** Nothing on any error. */
  stat(path: string): Promise<Pick<Stats, 'size' | 'isDirectory'> | undefined>;
  platform: NodeJS.Platform;
}

const lineSuffix = /(:\d+(:\d+)?|#L\d+(-L?\d+)?)$/;
const windowsRoot = /^([a-z]:[\\/]|\\\\)/i;

export async function checkEvidenceFile(disk: FileSystem, target: string, workspace?: string): Promise<Finding> {
  const windows = disk.platform === 'win32';
  const given = localPath(target, windows);
  if (given === undefined) return { says: 'file not checked (not a usable file URL)' };
  // A path of a Windows PC is read as one on every PC.
  const paths = windows || windowsRoot.test(given) ? win32 : posix;
  const absolute = paths.isAbsolute(given);
  const path = absolute ? given : workspace && paths.resolve(workspace, given);
  if (!path) return { says: 'file not checked (relative path)' };

  const found = (await disk.stat(path)) ?? (await disk.stat(path.replace(lineSuffix, '')));
  if (found?.isDirectory()) return { ok: true, says: 'folder exists' };
  if (found?.size === 0) return { ok: false, says: 'file is empty' };
  if (found) return { ok: true, says: `file exists (${sizeText(found.size)})` };
  if (!absolute) return { says: 'file not found in the workspace (may be elsewhere)' };
  return (await disk.stat(paths.dirname(path)))?.isDirectory()
    ? { ok: false, says: 'file missing' }
    : { says: "file and its folder not found on this PC (maybe another PC's)" };
}

function localPath(target: string, windows: boolean): string | undefined {
  if (/^file:\/\//i.test(target)) {
    try {
      return fileURLToPath(target, { windows });
    } catch {
      return undefined;
    }
  }
  // The form in which a POSIX shell on Windows names a drive.
  const [, drive, rest = ''] = (windows && /^\/([a-z])(?:\/(.*))?$/is.exec(target)) || [];
  return drive ? `${drive.toUpperCase()}:\\${rest.replaceAll('/', '\\')}` : target;
}

function sizeText(bytes: number): string {
  return bytes >= 1024 && bytes < mebibyte ? `${(bytes / 1024).toFixed(1)} KB` : byteSizeText(bytes);
}
