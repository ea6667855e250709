import { errorText } from '../../../../common/errors.ts';
import { parsePath, pathBaseName } from '../../../../common/paths/pc-path.ts';
import type { PathRead } from '../../../../common/records/path.ts';
import { runOrNotify, showToast } from '../../controls/notices/toasts.ts';
import type { WrittenBy } from '../../controls/written-around.ts';
import { systemInfo } from '../../data/load/store-state.ts';
import { allAgentsById } from '../../data/organisation.ts';
import { needsHttps, opensOverHttps } from '../../foundation/link/needs-https.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { errorDetails } from '../../foundation/link/rpc-error.ts';
import { canCall } from '../../foundation/link/session.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { saveCopyOfPath } from '../../pane/contents/file/save-copy.ts';
import { isMediaPath, openFolderTab, openListingEntry } from '../../pane/contents/open-tabs.ts';
import type { PathPlace } from '../../pane/contents/path-place.ts';
import { readPathWithConsent } from './read-path-with-consent.ts';

const samePathText = 'This file has the same path on another PC, and may differ.';

function noPcAccessText(): string {
  const what = 'A file on the PC';
  return opensOverHttps('files.readPath') ? needsHttps(what) : `${what} opens for its owner alone.`;
}

/** Opens a path that a text names, from the PC where that was written, else from its author's or from this one. */
export async function openPathLink(text: string, written: WrittenBy = {}): Promise<void> {
  const path = parsePath(text);
  if (path) await runOrNotify(() => findAndOpen(path, written), `Could not open ${pathBaseName(path)}`);
}

/** Shows the file among the others of its folder, on the PC where the path was written. */
export async function revealPathLink(path: string, written: WrittenBy): Promise<void> {
  const device = placesOf(path, written)[0]?.device;
  const folder = path.slice(0, path.length - pathBaseName(path).length);
  if (device) openFolderTab({ path: folder, device });
  else await rpc.call('files.openPath', { path, reveal: true });
}

/** Another PC may have another file of the same path, so the order counts. */
function placesOf(path: string, { author = '', pc }: WrittenBy): PathPlace[] {
  const here = systemInfo.peek()?.deviceId;
  const authors = allAgentsById.peek().get(author)?.deviceId ?? here;
  return [...new Set([pc ?? authors, authors, here])].map((device) => (device === here ? { path } : { path, device }));
}

async function findAndOpen(path: string, written: WrittenBy): Promise<void> {
  if (!canCall('files.readPath')) throw new Error(noPcAccessText());
  const places = placesOf(path, written);
  const failures: unknown[] = [];
  for (const place of places) {
    try {
      const read = await readPathWithConsent(place);
      if (!read) return;
      if (read.state === 'missing') continue;
      if (isOffline(failures[0]))
        showToast({ title: 'From another PC', body: `${errorText(failures[0])} ${samePathText}` });
      return openAfterRead(place, read.state);
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length === 0) return openAfterRead(places[0] ?? { path }, 'missing');
  throw isOffline(failures[0]) ? new Error(offlinePcText(path, failures[0])) : failures[0];
}

function isOffline(failure: unknown): boolean {
  return failure !== undefined && errorDetails(failure).reachable === false;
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
