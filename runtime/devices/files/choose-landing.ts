import { mkdir, stat } from 'node:fs/promises';
import { isAbsolute, join, sep } from 'node:path';
import { OstrelError } from '../../../common/errors.ts';
import { safeFileName } from '../../../machine/files/safe-file-name.ts';
import { isObeyedFile } from '../../security/gate/obeyed-files.ts';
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
  /** It comes from somebody else's PC. */
  ofOthers: boolean;
}

export interface Landing {
  dir: string;
  note?: string;
  /** Where it goes when the folder is closed to a part of it. */
  openInbox(): Promise<string>;
  /** Whether this PC's person lets the agent write there. Asked again right before, for a link may have come between. */
  isOpen(path: string): boolean;
}

/** A folder that both PCs have, or the one that was asked for, as far as this PC's person lets agents write there. */
export async function chooseLanding(
  { paths, pcs, security }: Services,
  { name, sender, from, at, agentId, ofOthers }: Wish,
): Promise<Landing> {
  const place = safeFileName(sender);
  const inbox = join(paths.workspace, 'inbox', place);
  const mayWrite = (path: string) =>
    security.check({ agentId, runId: undefined, capability: 'write', path }) === 'open';
  // What a build or a coding agent here would obey lands where nobody works.
  const isOpen = (path: string) => !(ofOthers && isObeyedFile(path.split(sep).join('/'))) && mayWrite(path);
  const openInbox = async () => {
    // It may have become a link that leads elsewhere.
    if (!mayWrite(inbox)) throw new OstrelError('forbidden', `${inbox} is closed to agents of other PCs.`);
    await mkdir(inbox, { recursive: true });
    return inbox;
  };
  const here = pcs.nameOf() ?? 'this PC';
  const wished = at ?? from;
  if (!wished || !(await isFolder(wished))) {
    const note = at && `${at} is no folder on ${here}, so it went into inbox/${place}/ there.`;
    return { dir: await openInbox(), note, openInbox, isOpen };
  }
  if (isOpen(join(wished, name))) return { dir: wished, openInbox, isOpen };
  const note = `Changing files in ${wished} is closed to me on ${here}, so it went into inbox/${place}/ there.`;
  return { dir: await openInbox(), note, openInbox, isOpen };
}

async function isFolder(path: string): Promise<boolean> {
  if (!isAbsolute(path) || /^[\\/]{2}/.test(path)) return false;
  return (await stat(path).catch(() => undefined))?.isDirectory() ?? false;
}
