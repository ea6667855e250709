import { pageVisible } from '../../foundation/layout.ts';
import { nativePost, onNative } from '../../foundation/link/native/native-port.ts';
import { isReadyForRestart } from '../../pc-window/ready-for-restart.ts';
import { voiceKind } from './window-voice.ts';

/** The Android app keeps a window alive that talks, can silence it, and replaces its page only when that is idle. */
export function tellPhoneOfVoice(): void {
  const tell = (kind = voiceKind.peek()) =>
    void nativePost({ t: 'voice.live', on: kind !== undefined, ...(kind && { kind }) });
  voiceKind.subscribe(tell);
  onNative('port', () => tell());
  pageVisible.subscribe((isVisible) => isVisible && tell());
  onNative('voice.stop', () => void import('./stop-voice.ts').then(({ stopAllVoice }) => stopAllVoice()));
  onNative('update.idle', ({ id }) => {
    if (!Number.isSafeInteger(id) || Number(id) <= 0) return;
    nativePost({ t: 'update.idle', id, ready: document.hidden && isReadyForRestart.peek() });
  });
}
