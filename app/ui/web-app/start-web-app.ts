import { linkedPicture } from '../controls/avatars/avatar.tsx';
import { overDeviceLink } from '../data/files/stored-file-url.ts';
import { keepOfflineSnapshot } from '../data/offline/keep-offline-snapshot.ts';
import { restoreOffline } from '../data/offline/restore-offline.ts';
import { phoneHostPort } from '../foundation/hosts.ts';
import { fetchCode } from '../foundation/link/fetch-code.ts';
import { watchPersonMarker } from './person-marker.ts';
import { registerServiceWorker } from './register-service-worker.ts';

/** What the page needs only in a browser or on a phone, and can wait until the first screen's script runs. */
export function startWebApp(): void {
  // The phone's app first looks for its replica.
  if (!phoneHostPort) {
    void restoreOffline();
    keepOfflineSnapshot();
  }
  void registerServiceWorker();
  watchPersonMarker();
  if (overDeviceLink) {
    fetchCode(
      () => import('../data/files/linked-picture.tsx'),
      ({ LinkedPicture }) => (linkedPicture.value = LinkedPicture),
    );
  }
}
