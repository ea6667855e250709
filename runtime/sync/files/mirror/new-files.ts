import { attempt } from '../../../../common/attempt.ts';
import { batchesOf } from '../../../../common/batches.ts';
import type { NewRecord } from '../../kinds/sync-kind.ts';
import { smallFileBytes } from '../pieces/ask-together.ts';
import { type FileVersion, readVersion } from './file-version.ts';
import type { Mirror } from './mirror.ts';
import type { MirrorEntry } from './mirror-entries.ts';
import { pauses } from './pauses.ts';

interface NewFile {
  key: string;
  path: string;
  version: FileVersion;
}

type Come = NewFile & { part: string };

/** So many are placed in one step. */
const atOnce = 32;

/**
 * Takes in small files that were never here, in few transactions, and says so as `OutsideKind.writeNew` does. What is known
 * of here, has something in its way, needs a yes or cannot be had is left to `Mirror.take`.
 */
export async function takeNewFiles(
  mirror: Mirror,
  records: readonly NewRecord[],
  pathOf: (key: string) => string,
  stored: (keys: readonly string[]) => void,
): Promise<void> {
  const { host, tree } = mirror;
  const from = records[0]?.arrival.from.id;
  const parts = new Map<string, Come>();
  const checkNumbers = mirror.numbersCheck();
  const pull = async (file: NewFile) => {
    const part = await host.pull(file.path, file.version, from).catch(() => undefined);
    if (part) parts.set(part, { ...file, part });
  };
  try {
    await Promise.all(freeOnes(mirror, smallFiles(mirror, records, pathOf)).map(pull));
    const pause = pauses();
    for (const come of batchesOf([...parts.values()], atOnce)) {
      checkNumbers();
      for (const { part } of place(mirror, come, stored)) parts.delete(part);
      await pause();
    }
  } finally {
    for (const part of parts.keys()) tree.disk.removeFile(part);
  }
}

function smallFiles({ tree, host }: Mirror, records: readonly NewRecord[], pathOf: (key: string) => string): NewFile[] {
  const found = new Map<string, NewFile>();
  for (const { key, state } of records) {
    const path = pathOf(key);
    const { isOld = true, ...version } = (tree.carries(path) && readVersion(state, tree.maxBytes, host.now())) || {};
    // On some disks, names that differ by their case are one.
    const name = path.toLowerCase().normalize();
    const isFit = !isOld && 'sha' in version && version.sha !== '' && version.size <= smallFileBytes;
    if (isFit && !found.has(name)) found.set(name, { key, path, version });
  }
  return [...found.values()];
}

function freeOnes<File extends NewFile>(mirror: Mirror, given: readonly File[]): File[] {
  const { tree, files } = mirror;
  const isFree = ({ path, version }: File) =>
    !files.inTheWay(path) &&
    !tree.disk.at(files.full(path)) &&
    tree.isMeant?.(path) !== false &&
    !tree.entries.get(path) &&
    !mirror.needsYes(path, version);
  return files.inOneStep(() => given.filter(isFree));
}

/** In one step. Gives those that stand there now. */
function place(mirror: Mirror, given: readonly Come[], stored: (keys: readonly string[]) => void): Come[] {
  const { entries } = mirror.tree;
  // A file without an entry would be somebody's edit, should the program end before all is written down.
  const free = entries.together(() => {
    const found = freeOnes(mirror, given);
    for (const { path, version } of found) entries.put(path, { waits: version });
    return found;
  });
  const placed = new Map<Come, MirrorEntry | undefined>();
  for (const file of free)
    placed.set(
      file,
      attempt(() => mirror.places.place(file.path, file.version, file.part)),
    );
  const standing = free.filter((file) => placed.get(file));
  entries.together(() => {
    for (const [{ path }, entry] of placed) {
      if (entry) entries.put(path, entry);
      else entries.delete(path);
    }
    stored(standing.map(({ key }) => key));
  });
  for (const { path } of standing) mirror.host.arrived?.(path);
  return standing;
}
