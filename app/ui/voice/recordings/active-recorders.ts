import { recordingActive } from '../voice-state.ts';

export interface AnyRecorder {
  readonly state: string;
  stop(): void;
}

const active = new Set<AnyRecorder>();

export function setRecording(recorder: AnyRecorder, on: boolean): void {
  if (on) active.add(recorder);
  else active.delete(recorder);
  recordingActive.value = active.size > 0;
}

/** Each ends with what it has. */
export function stopAllRecorders(): void {
  for (const recorder of [...active]) {
    if (recorder.state === 'inactive') setRecording(recorder, false);
    else recorder.stop();
  }
}
