import type { BackupLacks } from '../../../../common/records/company-backup.ts';
import { listText } from '../../../../common/text/present-texts.ts';

/** "1,600 photos and files" */
export function photosAndFiles(count: number): string {
  return count === 1 ? '1 photo or file' : `${count.toLocaleString('en')} photos and files`;
}

/** What a backup does not hold, in the manner of "without …". */
export function withoutText({ files, pcs }: BackupLacks): string {
  return `without ${photosAndFiles(files)} that lie on ${listText(pcs)}`;
}

/** Of an export. */
export function missingFiles(count: number): string {
  return `without ${photosAndFiles(count)} that lie on a PC which cannot be reached now`;
}
