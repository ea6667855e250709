import { realpath, stat } from 'node:fs/promises';
import { basename, isAbsolute, resolve } from 'node:path';
import { fileURLToPath } from 'node:url';
import { attempt } from '../../../common/attempt.ts';
import { isFileId } from '../../../common/ids.ts';
import { trimmed } from '../../../common/json.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { absolutePath, pathWithin, realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import type { DataPaths } from '../../storage/data-paths.ts';
import { accountsDirs } from '../../storage/data-paths.ts';
import { maxPathBytes } from '../store/file-limits.ts';

const maxPathLength = 4096;

/** Why a path cannot be handed over, and what the agent tells itself to do about it. */
const refusals = {
  missing: { text: 'was not found', hint: 'I check the path and send the block again.' },
  outside: {
    text: 'is outside the workspace',
    hint: 'If the person wanted it there, it stays: they can open it. Else I save it in the workspace and send the block again.',
  },
  data: { text: "is part of the company's own data", hint: 'I leave it where it is.' },
  large: { text: 'is larger than 4 GB', hint: 'I share a smaller file instead.' },
  notFile: { text: 'is a folder, not a file', hint: 'I name a file, not a folder.' },
};

/** Why a file that lies in the workspace goes along all the same only after a question. */
export const notForAll = {
  text: 'is not for everybody here to read',
  hint: 'Attached with chat.send (files), the person is asked first.',
};

type Refusal = { text: string; hint: string };
type Deliverable = { real: string; absolute: string } | { refusal: Refusal };

/** The path that a value of a block names; nothing for a file id or a web address. A drive letter is no scheme. */
export function pathInBlock(value: unknown): string | undefined {
  const text = trimmed(value);
  if (!text || text.length > maxPathLength || isFileId(text)) return undefined;
  if (/^file:\/\//i.test(text)) return attempt(() => fileURLToPath(text));
  return /^[a-z][a-z\d+.-]+:/i.test(text) ? undefined : text;
}

export function blobIdOfPath({ blobs }: DataPaths, path: string): string | undefined {
  const id = basename(path).toLowerCase();
  return isAbsolute(path) && isFileId(id) && realPathWithin(blobs, resolve(path)) ? id : undefined;
}

/**
 * An agent hands over only files that really lie in the workspace, and never one of a model account's home. Its relative
 * paths start in `folder`.
 */
export async function resolveWorkspacePath(
  paths: DataPaths,
  path: string,
  folder = paths.workspace,
): Promise<Deliverable> {
  const absolute = absolutePath(path, folder);
  const workspace = resolveRealPath(paths.workspace);
  const isInside = realPathWithin(paths.workspace, absolute) || realPathWithin(workspace, absolute);
  if (!isInside) return { refusal: refusals.outside };
  return fileAt(paths, absolute, (real) => (realPathWithin(workspace, real) ? undefined : refusals.outside));
}

/** For a step that the gate has let read the path: any file of this PC but the company's own data. */
export async function resolveReadablePath(paths: DataPaths, path: string, folder?: string): Promise<Deliverable> {
  const found = await resolveWorkspacePath(paths, path, folder);
  if (!('refusal' in found) || found.refusal !== refusals.outside) return found;
  const isData = (real: string) => pathWithin(paths.data, real);
  return fileAt(paths, absolutePath(path, folder ?? paths.workspace), (real) =>
    isData(real) ? refusals.data : undefined,
  );
}

async function fileAt(
  paths: DataPaths,
  absolute: string,
  refusalOf: (real: string) => Refusal | undefined,
): Promise<Deliverable> {
  const real = await realpath(absolute).catch(() => undefined);
  if (!real) return { refusal: refusals.missing };
  const isAccounts = accountsDirs(paths).some((folder) => pathWithin(folder, real));
  const refusal = isAccounts ? refusals.outside : refusalOf(real);
  if (refusal) return { refusal };
  const stats = await stat(real).catch(() => undefined);
  if (!stats?.isFile()) return { refusal: stats ? refusals.notFile : refusals.missing };
  return stats.size > maxPathBytes ? { refusal: refusals.large } : { real, absolute };
}

/** A path or a failure's words as they stand in a note. */
export function shortened(text: string): string {
  return text.length > 120 ? `${firstChars(text, 117)}…` : text;
}
