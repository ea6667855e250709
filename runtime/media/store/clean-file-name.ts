import { firstChars } from '../../../common/text/cut-text.ts';
import { pathParts } from '../../../machine/files/path-keys.ts';

/** The name that a stored file is shown by. One that goes onto a disk needs `safeFileName`. */
export function cleanFileName(given = ''): string {
  const last = pathParts(given).at(-1) ?? '';
  return firstChars(last.replace(/[\x00-\x1f<>:"|?*]/g, '_').trim(), 200) || 'file';
}
