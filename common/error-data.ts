import { type ErrorData, isErrorCode, OstrelError } from './errors.ts';
import { isPlainObject } from './json.ts';
import { pcTroubleBehind, pcTroubleText } from './pc-trouble.ts';

/** The internal text promises a log entry: whoever hands it on logs the failure's own text first. */
export function errorData(thrown: unknown): ErrorData {
  if (thrown instanceof OstrelError) return thrown.toData();
  if (isPlainObject(thrown) && isErrorCode(thrown.code) && typeof thrown.message === 'string') {
    return { code: thrown.code, message: thrown.message };
  }
  return fsErrorData(thrown) ?? { code: 'internal', message: 'Something went wrong. It was logged.' };
}

/** The next start rescues the rest. */
export const damagedText =
  'Part of the data file is damaged. Restart Tamsel: it then saves all that can still be read, and says what is lost.';

export function fsErrorData(thrown: unknown): ErrorData | undefined {
  if (!isPlainObject(thrown)) return undefined;
  const trouble = pcTroubleBehind(thrown);
  const isPathRefused = trouble === 'no_rights' || trouble === 'disk_read_only';
  if (trouble && !isPathRefused) return { code: 'internal', message: pcTroubleText(trouble) };
  if (String(thrown.syscall).startsWith('spawn')) return undefined;
  const path = typeof thrown.path === 'string' && thrown.path ? thrown.path : undefined;
  switch (thrown.code) {
    case 'EACCES':
    case 'EPERM':
      return {
        code: 'forbidden',
        message: `No permission for ${path ?? 'this path'}. Use a path in the workspace folder instead, or get access to it.`,
      };
    case 'EROFS':
      return {
        code: 'forbidden',
        message: `${path ?? 'This path'} is on a read-only disk. Use a path in the workspace folder instead.`,
      };
    case 'EBUSY':
    case 'ETXTBSY':
      return {
        code: 'forbidden',
        message: `Another program uses ${path ?? 'this path'}. Close it there, then try again.`,
      };
    case 'EEXIST':
    case 'ENOTDIR':
      return {
        code: 'conflict',
        message: `A file is in the way at ${path ?? 'this path'}. Move it elsewhere, or use another path.`,
      };
    case 'ENOENT':
      return {
        code: 'not_found',
        message: `No file or folder at ${path ?? 'this path'}. Check the path and its spelling.`,
      };
    case 'SQLITE_CORRUPT':
    case 'SQLITE_CORRUPT_INDEX':
    case 'SQLITE_CORRUPT_VTAB':
      return { code: 'internal', message: damagedText };
    default:
      return undefined;
  }
}
