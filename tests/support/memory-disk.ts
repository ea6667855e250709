import { chmodSync, existsSync, mkdtempSync, readFileSync, statfsSync } from 'node:fs';
import { mebibyte } from '../../common/sizes.ts';
import { removeFolder } from './remove-folder.ts';

const memoryDisk = '/dev/shm';

/**
 * A test company writes hundreds of small files, and waits for each to reach the disk. Where the machine has a roomy
 * disk in memory, a run keeps its temporary folders there.
 */
export function setup(): (() => Promise<void>) | undefined {
  if (!isRoomy() || !allowsPrograms()) return undefined;
  const folder = mkdtempSync(`${memoryDisk}/tamsel-tests-`);
  // Some programs under test give up their rights, and must still reach their own folder inside.
  chmodSync(folder, 0o711);
  process.env.TMPDIR = folder;
  return () => removeFolder(folder);
}

function isRoomy(): boolean {
  if (!existsSync(memoryDisk)) return false;
  const { bavail, bsize } = statfsSync(memoryDisk);
  return bavail * bsize >= 4096 * mebibyte;
}

/** Tests write stand-ins for programs. A container's memory disk may refuse to run them. */
function allowsPrograms(): boolean {
  const mounts = readFileSync('/proc/mounts', 'utf8').split('\n');
  const options = mounts.findLast((line) => line.split(' ')[1] === memoryDisk)?.split(' ')[3];
  return options !== undefined && !options.split(',').includes('noexec');
}
