import { fileKind } from '../../../../common/paths/file-kind.ts';
import { readPathWithConsent } from '../../conversation/attachments/read-path-with-consent.ts';
import type { TabPlace } from '../tabs/open-pane.ts';
import { openPane } from '../tabs/open-pane.ts';
import type { PanelTab } from '../tabs/workspace-tab.ts';
import { markToCreate } from './file/file-models.ts';
import type { PathPlace } from './path-place.ts';
import { pathPlaceOf, placeKey } from './path-place.ts';

/** The media files that the person chose to see. A tab may also be restored, or be written by an agent. */
const chosenMedia = new Set<string>();

export function openFileTab(place: PathPlace, { create, ...where }: TabPlace & { create?: boolean } = {}): void {
  if (create) markToCreate(place);
  openPane({ kind: 'file', ...pathPlaceOf(place) }, where);
}

export function openFolderTab(place: PathPlace, where?: TabPlace): void {
  openPane({ kind: 'folder', ...pathPlaceOf(place) }, where);
}

export function openMediaPathTab(place: PathPlace, where?: TabPlace): void {
  chooseMedia(place);
  openPane({ kind: 'media', ...pathPlaceOf(place) }, where);
}

export function openListingEntry(entry: PathPlace & { folder: boolean }, where?: TabPlace): void {
  if (entry.folder) openFolderTab(entry, where);
  else if (isMediaPath(entry.path)) openMediaPathTab(entry, where);
  else openFileTab(entry, where);
}

/** Asks the runtime whether the path is a folder or a file. */
export async function openPathTab(place: PathPlace, where?: TabPlace): Promise<void> {
  const read = await readPathWithConsent(pathPlaceOf(place));
  if (read) (read.state === 'folder' ? openFolderTab : openFileTab)({ ...place, path: read.path }, where);
}

/** The same path on another PC, or on this one, in the tab's place. */
export function movePathTab(
  { id, by: _, ...entry }: PanelTab<'file' | 'folder' | 'media'>,
  device: string | undefined,
  space: string,
): void {
  const { device: _before, ...here } = entry;
  const moved = device ? { ...here, device } : here;
  if (moved.kind === 'media' && moved.path) chooseMedia({ path: moved.path, device });
  openPane(moved, { replace: id, space });
}

export function isMediaPath(path: string): boolean {
  return fileKind('', path) !== 'file';
}

export function chooseMedia(place: PathPlace): void {
  chosenMedia.add(placeKey(place));
}

/** A choice holds for one read: later the path may lead to another file, and an agent may bring its tab to the front. */
export function takeMediaChoice(place: PathPlace): boolean {
  return chosenMedia.delete(placeKey(place));
}
