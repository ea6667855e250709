import { useEffect } from 'preact/hooks';
import { type MediaEntry, mediaLimits } from '../../../../common/records/media-entry.ts';
import { SignalMap } from '../../data/signal-map.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

const mediaFactsById = new SignalMap<MediaEntry>();
const requested = new Set<string>();
const waiting: string[] = [];

rpc.on('media.upserted', (entry) => requested.has(entry.fileId) && mergeMediaFacts([entry]));

/** What the media library knows of these stored files, by id: whether a video holds only sound, and its playable copy. */
export function useMediaFacts(fileIds: string[]): (fileId: string) => MediaEntry | undefined {
  const mayList = canCall('media.list');
  useEffect(() => {
    if (mayList) loadMediaFacts(fileIds);
  }, [fileIds.join(), mayList]);
  return (fileId) => mediaFactsById.get(fileId);
}

/** The views that appear together share their calls. */
function loadMediaFacts(fileIds: string[]): void {
  for (const fileId of fileIds) {
    if (requested.has(fileId)) continue;
    requested.add(fileId);
    if (waiting.push(fileId) === 1) setTimeout(askForWaiting);
  }
}

function askForWaiting(): void {
  while (waiting.length > 0) {
    const fileIds = waiting.splice(0, mediaLimits.listed);
    rpc.call('media.list', { fileIds }).then(mergeMediaFacts, () => {
      for (const fileId of fileIds) requested.delete(fileId);
    });
  }
}

function mergeMediaFacts(entries: MediaEntry[]): void {
  for (const entry of entries) mediaFactsById.set(entry.fileId, entry);
}
