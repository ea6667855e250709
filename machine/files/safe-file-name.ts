import { basename } from 'node:path';
import { withoutEnd } from '../../common/text/without-end.ts';
import { fitName } from './numbered-paths.ts';

/** Windows keeps these names for devices. */
export const windowsDevice = /^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i;

/** A name from outside as one that every file system takes, and that leads into no other folder. */
export function safeFileName(given: string): string {
  return safePathPart(basename(given).replace(/^[. ]+/, ''));
}

/** The same for a name that may be hidden, as ".gitignore" in a folder that is copied whole. */
export function safePathPart(given: string): string {
  const plain = given.replace(/[\p{Cc}<>:"/\\|?*]/gu, '_');
  const name = withoutEnd(fitName(withoutEnd(plain, /[. ]/)), /[. ]/) || 'file';
  return windowsDevice.test(name) ? fitName(`_${name}`) : name;
}
