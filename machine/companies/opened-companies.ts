import { tmpdir } from 'node:os';
import { dirname, join, sep } from 'node:path';
import { asObject, asObjects, trimmed } from '../../common/json.ts';
import { diskOf, type FolderLoss, lossOf } from '../files/lost-folder.ts';
import { samePath } from '../files/path-keys.ts';
import { readJsonFile } from '../files/read-json-file.ts';
import { writeFileAtomic } from '../files/write-file-atomic.ts';
import { furtherCompanies, type Machine, usualFolder } from './company-folders.ts';

interface Opened {
  folder: string;
  disk?: string;
}

const most = 50;

/** Apart from all companies: one whose folder is gone can't say that it was there. */
const listFile = (machine: Machine) => join(dirname(usualFolder(machine)), furtherCompanies, 'opened.json');

function readOpened(machine: Machine): Opened[] {
  return asObjects(asObject(readJsonFile(listFile(machine))).opened).flatMap((each) => {
    const folder = trimmed(each.folder);
    return folder ? { folder, disk: trimmed(each.disk) || undefined } : [];
  });
}

export function noteOpened(folder: string, machine: Machine): void {
  // Nobody misses what lay there.
  if (folder.startsWith(tmpdir() + sep)) return;
  const [opened, disk] = [readOpened(machine), diskOf(folder)];
  if (opened.some((each) => each.folder === folder && each.disk === disk)) return;
  write([{ folder, disk }, ...without(opened, folder)].slice(0, most), machine);
}

/** From now on the next company may begin there. */
export function forgetOpened(folder: string, machine: Machine): void {
  write(without(readOpened(machine), folder), machine);
}

/** Of all companies of this PC that may still be in use, also of one whose disk isn't connected now. */
export function openedFolders(machine: Machine): string[] {
  return readOpened(machine).flatMap((each) => {
    const loss = lossOf(each);
    return loss === 'emptied' || loss === 'removed' ? [] : each.folder;
  });
}

/** What became of a company's folder that was opened on this PC; nothing for one that is there or never was. */
export function lossOfCompany(folder: string, machine: Machine): FolderLoss | undefined {
  const opened = readOpened(machine).find((each) => samePath(each.folder, folder));
  return opened && lossOf(opened);
}

export const lostCompanyText = (folder: string) =>
  `Your company’s folder is missing: ${folder}. Connect its disk, or begin a new company in another folder with --data.`;

function without(opened: Opened[], folder: string): Opened[] {
  return opened.filter((each) => !samePath(each.folder, folder));
}

function write(opened: Opened[], machine: Machine): void {
  writeFileAtomic(listFile(machine), `${JSON.stringify({ opened }, null, 2)}\n`);
}
