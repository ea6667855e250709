import { stat } from 'node:fs/promises';
import { dirname } from 'node:path';
import { waitAtMost } from '../../../common/time/wait-at-most.ts';

interface FileVersion {
  dev: number;
  ino: number;
  size: number;
  mtimeMs: number;
  ctimeMs: number;
}

/** Which state of a file a call saw or left, so that a later change by somebody else can be told from it. */
interface FileObservation {
  path: string;
  kind: 'read' | 'write' | 'list';
  version?: FileVersion;
  parentVersion?: FileVersion;
  changedDuringRead?: true;
}

const statMs = 200;

export async function fileObservation(
  path: string,
  kind: FileObservation['kind'],
  before?: FileVersion,
): Promise<FileObservation> {
  const [version, parentVersion] = await Promise.all([quickStat(path), quickStat(dirname(path))]);
  const changed = before && version && JSON.stringify(before) !== JSON.stringify(version);
  return { path, kind, version, parentVersion, ...(changed && { changedDuringRead: true }) };
}

/** Nothing when it fails, or when a sleeping network drive does not answer. */
export async function quickStat(path: string): Promise<FileVersion | undefined> {
  const version = stat(path).then(
    ({ dev, ino, size, mtimeMs, ctimeMs }) => ({ dev, ino, size, mtimeMs, ctimeMs }),
    () => undefined,
  );
  return (await waitAtMost(statMs, version)) ? version : undefined;
}
