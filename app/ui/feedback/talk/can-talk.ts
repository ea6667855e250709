import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';

/** What listens comes from the runtime. Over plain http a browser gives no microphone. */
export function canTalk(): boolean {
  return rpc.isOpen && canCall('voice.transcribe') && canCall('files.upload') && 'mediaDevices' in navigator;
}
