import { onNative, startNativePort } from '../foundation/link/native/native-port.ts';
import { openNativeLink } from '../foundation/link/native/open-native-link.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { pastePicture } from './paste-picture.ts';
import { wireShares } from './shares.ts';

/** All that only the Android app needs. */
export function startPhone(): void {
  startNativePort();
  wireShares();
  onNative('paste', pastePicture);
  void rpc.start(openNativeLink);
}
