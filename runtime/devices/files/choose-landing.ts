import { stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { safeFileName } from '../../media/safe-file-name.ts';
import type { Services } from '../../services.ts';

interface Wish {
  /** Of the file or folder: a hidden one may be closed where others are not. */
  name: string;
  sender: string;
  /** The folder that it lies in over there. */
  from?: string;
  /** Where the agent wants it. */
  at?: string;
  agentId: string;
}

/** A folder that both PCs have, or the one that was asked for, as far as this PC's person lets agents write there. */
export async function chooseLanding(
  { paths, pcs, security }: Services,
  { name, sender, from, at, agentId }: Wish,
): Promise<{ dir: string; note?: string }> {
  const place = safeFileName(sender);
  const inbox = join(paths.workspace, 'inbox', place);
  const here = pcs.self()?.name ?? 'this PC';
  const wished = at ?? from;
  if (!wished || !(await isFolder(wished))) {
    const note = `${at} is no folder on ${here}, so it went into inbox/${place}/ there.`;
    return at ? { dir: inbox, note } : { dir: inbox };
  }
  if (security.check({ agentId, capability: 'write', path: join(wished, name) }) === 'open') return { dir: wished };
  return {
    dir: inbox,
    note: `Changing files in ${wished} is closed to me on ${here}, so it went into inbox/${place}/ there.`,
  };
}

async function isFolder(path: string): Promise<boolean> {
  if (!isAbsolute(path) || /^[\\/]{2}/.test(path)) return false;
  return (await stat(path).catch(() => undefined))?.isDirectory() ?? false;
}
