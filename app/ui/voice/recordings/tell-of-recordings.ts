import { unsentRecordings } from '../voice-state.ts';

interface HeldRecording {
  /** Of its view. */
  draftKey: string;
  discard(): void;
}

const held = new Set<HeldRecording>();

/** Tells the window of a recording that is being made, or is made and not sent, until the returned call. */
export function holdRecording(recording: HeldRecording): () => void {
  held.add(recording);
  tell();
  return () => {
    held.delete(recording);
    tell();
  };
}

export function discardHeld(draftKey: string): void {
  for (const recording of [...held]) if (recording.draftKey === draftKey) recording.discard();
}

function tell(): void {
  unsentRecordings.value = new Set([...held].map(({ draftKey }) => draftKey));
}
