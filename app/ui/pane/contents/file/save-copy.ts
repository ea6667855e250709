import { saveStoredFile } from '../../../data/files/save-stored-file.ts';
import { onPhone } from '../../../foundation/layout.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { isPcWindow } from '../../../foundation/platform.ts';
import type { PathPlace } from '../path-place.ts';
import { pathPlaceOf } from '../path-place.ts';

export function canSaveCopy(device?: string): boolean {
  return isPcWindow ? Boolean(device) && canCall('files.open') : canCall('files.uploadPath');
}

export function saveCopyTexts(): { label: string; hint?: string; failure: string } {
  if (!isPcWindow) return { label: onPhone() ? 'Save to phone' : 'Download', failure: "Couldn't save the file" };
  return {
    label: 'Show a copy here',
    hint: pcText('A copy on this PC, kept for a week, shown in its folder'),
    failure: "Couldn't copy the file here",
  };
}

export async function saveCopyOfPath(place: PathPlace): Promise<void> {
  const file = await rpc.call('files.uploadPath', { ...pathPlaceOf(place), unasked: false });
  await (isPcWindow ? rpc.call('files.open', { id: file.id, name: file.name, reveal: true }) : saveStoredFile(file));
}
