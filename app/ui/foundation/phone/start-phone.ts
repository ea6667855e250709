import { onNative, startNativePort } from '../link/native/native-port.ts';
import { openNativeLink } from '../link/native/open-native-link.ts';
import { rpc } from '../link/rpc.ts';
import { pastePicture } from './paste-picture.ts';
import { wireShares } from './shares.ts';

/** All that only the Android app needs. */
export function startPhone(): void {
  startNativePort();
  wireShares();
  onNative('paste', pastePicture);
  void rpc.start(openNativeLink);
}
