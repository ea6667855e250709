import { startPhoneBubble } from '../bubble/phone-bubble.tsx';
import { keepOfflineSnapshot } from '../data/offline/keep-offline-snapshot.ts';
import { restoreOffline } from '../data/offline/restore-offline.ts';
import { startReplica } from '../data/replica/start-replica.ts';
import { onNative, startNativePort } from '../foundation/link/native/native-port.ts';
import { openNativeLink } from '../foundation/link/native/open-native-link.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { tellPhoneOfVoice } from '../voice/host/tell-phone.ts';
import { pastePicture } from './paste-picture.ts';
import { wireShares } from './shared-to-app.ts';
import { wirePhoneHost } from './wire-phone-host.ts';

/** All that only the Android app needs. */
export async function startPhone(): Promise<void> {
  startNativePort();
  wirePhoneHost();
  wireShares();
  startPhoneBubble();
  tellPhoneOfVoice();
  onNative('paste', pastePicture);
  const hasReplica = await startReplica().catch((error) => console.error('[local] the store could not be read', error));
  if (!hasReplica) await restoreOffline();
  keepOfflineSnapshot(!hasReplica);
  void rpc.start(openNativeLink);
}
