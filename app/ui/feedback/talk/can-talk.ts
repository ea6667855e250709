import { canCall } from '../../foundation/link/session.ts';

/** Over plain http a browser gives no microphone. */
export function canTalk(): boolean {
  return canCall('voice.transcribe') && canCall('files.upload') && 'mediaDevices' in navigator;
}
