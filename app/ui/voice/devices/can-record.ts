import { isPcWindow, limitedApp } from '../../foundation/platform.ts';
import type { RecordingKind } from './recording-kind.ts';

/** The page can record this here. Over plain http, browsers give it no device. */
export function canRecord(kind: RecordingKind): boolean {
  const devices = globalThis.navigator?.mediaDevices as Partial<MediaDevices> | undefined;
  if (limitedApp || !devices) return false;
  if (kind === 'audio') return 'AudioContext' in globalThis && 'getUserMedia' in devices;
  if (!('MediaRecorder' in globalThis)) return false;
  return kind === 'video' ? 'getUserMedia' in devices : isPcWindow || 'getDisplayMedia' in devices;
}
