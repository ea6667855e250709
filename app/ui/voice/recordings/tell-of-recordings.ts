import { unsentRecordings } from '../voice-state.ts';

/** Of each recording, the draft key of its view. */
const held = new Map<object, string>();

/** Tells the window of a recording that is being made, or is made and not sent, until the returned call. */
export function holdRecording(draftKey: string): () => void {
  const hold = {};
  held.set(hold, draftKey);
  tell();
  return () => {
    held.delete(hold);
    tell();
  };
}

function tell(): void {
  unsentRecordings.value = new Set(held.values());
}
