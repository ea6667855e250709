import { transcribingChats } from '../voice-state.ts';

/** By the key of their draft. What an earlier visit left may still be heard when the person has spoken again. */
const running = new Map<AbortController, string>();

/** Turns speech into text for a draft. Once cancelled, its outcome is nobody's. */
export async function transcribing<Outcome>(
  key: string,
  work: (signal: AbortSignal) => Promise<Outcome>,
): Promise<Outcome | undefined> {
  const mine = new AbortController();
  running.set(mine, key);
  show();
  try {
    const outcome = await work(mine.signal);
    return mine.signal.aborted ? undefined : outcome;
  } catch (error) {
    if (mine.signal.aborted) return undefined;
    throw error;
  } finally {
    running.delete(mine);
    show();
  }
}

export function cancelTranscription(key: string): void {
  for (const [work, draft] of running) {
    if (draft !== key) continue;
    running.delete(work);
    work.abort();
  }
  show();
}

/** All that was said is in its draft; or something is left for the person to see to; or they want none of it. */
export type SpeechEnd = 'done' | 'left' | 'cancelled';

/** By the key of their draft: what is still to come into it. */
const ends = new Map<string, Promise<SpeechEnd>>();

/** Whoever sends the draft meanwhile waits for this work, and for what was said before. */
export function noteEnding(key: string, work: () => Promise<SpeechEnd>): Promise<SpeechEnd> {
  const before = ends.get(key);
  const end = Promise.all([work(), before])
    .then(([own, earlier]) => (earlier === 'left' ? earlier : own))
    .finally(() => ends.get(key) === end && ends.delete(key));
  ends.set(key, end);
  return end;
}

export function endingIn(key: string): Promise<SpeechEnd> | undefined {
  return ends.get(key);
}

function show(): void {
  transcribingChats.value = new Set(running.values());
}
