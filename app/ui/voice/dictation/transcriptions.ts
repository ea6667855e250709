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

function show(): void {
  transcribingChats.value = new Set(running.values());
}
