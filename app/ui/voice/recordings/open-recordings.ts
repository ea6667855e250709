import { recordingActive } from '../voice-state.ts';

/** Those with an open device. */
const open = new Set<{ end(): void }>();
const running = new Set<object>();

export function setOpen(recording: { end(): void }, on: boolean): void {
  if (on) open.add(recording);
  else open.delete(recording);
}

export function setRunning(recorder: object, on: boolean): void {
  if (on) running.add(recorder);
  else running.delete(recorder);
  recordingActive.value = running.size > 0;
}

/** Each ends with what it has. */
export function endRecordings(): void {
  for (const recording of [...open]) recording.end();
}
