import { errorText } from '../../../../common/errors.ts';
import { parsePath, pathBaseName } from '../../../../common/paths/pc-path.ts';
import type { PathRead } from '../../../../common/records/path.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { systemInfo } from '../../data/load/store-state.ts';
import { allAgentsById } from '../../data/organisation.ts';
import { errorDetails } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { saveCopyOfPath } from '../../pane/contents/file/save-copy.ts';
import { isMediaPath, openListingEntry } from '../../pane/contents/open-tabs.ts';
import type { PathPlace } from '../../pane/contents/path-place.ts';
import { readPathWithConsent } from './read-path-with-consent.ts';

const noPcAccessText =
  "Files on the PC open from the owner's PC or phone over a secure connection; this one has no access to them.";

/** Opens a path that a text names, from its author's PC when that has it, else from this one. */
export async function openPathLink(text: string, authorId = ''): Promise<void> {
  const path = parsePath(text);
  if (path) await runOrNotify(() => findAndOpen(path, authorId), `Could not open ${pathBaseName(path)}`);
}

async function findAndOpen(path: string, authorId: string): Promise<void> {
  if (!canCall('files.readPath')) throw new Error(noPcAccessText);
  const device = allAgentsById.peek().get(authorId)?.deviceId;
  const first = device && device !== systemInfo.peek()?.deviceId ? { path, device } : { path };
  const failures: unknown[] = [];
  for (const place of first.device ? [first, { path }] : [first]) {
    try {
      const read = await readPathWithConsent(place);
      if (!read) return;
      if (read.state !== 'missing') return openAfterRead(place, read.state);
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length === 0) return openAfterRead(first, 'missing');
  throw errorDetails(failures[0]).reachable === false ? new Error(offlinePcText(path, failures[0])) : failures[0];
}

function offlinePcText(path: string, failure: unknown): string {
  const pc = /^(.+) is offline/.exec(errorText(failure))?.[1] ?? 'another PC';
  return `${pathBaseName(path)} is on ${pc}, which is offline right now. It opens once that PC is online again.`;
}

/** Shows what lies at the path in the side pane. Nothing is ever started. */
async function openAfterRead(place: PathPlace, state: PathRead['state']): Promise<void> {
  const shownAsText = !isMediaPath(place.path) && state !== 'folder';
  if (shownAsText && !isPcWindow && (state === 'binary' || state === 'large')) return saveCopyOfPath(place);
  openListingEntry({ ...place, folder: state === 'folder' });
}
