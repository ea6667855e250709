import type { PathRead } from '../../../../common/records/path.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { saveCopyOfPath } from '../../pane/contents/file/save-copy.ts';
import { isMediaPath, openListingEntry } from '../../pane/contents/open-tabs.ts';
import type { PathPlace } from '../../pane/contents/path-place.ts';

/** Shows what lies at the path in the side pane. Nothing is ever started. */
export async function openAfterRead(place: PathPlace, state: PathRead['state']): Promise<void> {
  const shownAsText = !isMediaPath(place.path) && state !== 'folder';
  if (shownAsText && !isPcWindow && (state === 'binary' || state === 'large')) return saveCopyOfPath(place);
  openListingEntry({ ...place, folder: state === 'folder' });
}
