import { transcribingChats } from '../voice-state.ts';

const running = new Map<string, AbortController>();

/** Turns speech into text for a draft, where one such work at a time goes on. Once cancelled, its outcome is nobody's. */
export async function transcribing<Outcome>(
  key: string,
  work: (signal: AbortSignal) => Promise<Outcome>,
): Promise<Outcome | undefined> {
  cancelTranscription(key);
  const mine = new AbortController();
  running.set(key, mine);
  show();
  try {
    const outcome = await work(mine.signal);
    return mine.signal.aborted ? undefined : outcome;
  } catch (error) {
    if (mine.signal.aborted) return undefined;
    throw error;
  } finally {
    if (running.get(key) === mine) running.delete(key);
    show();
  }
}

export function cancelTranscription(key: string): void {
  running.get(key)?.abort();
  running.delete(key);
  show();
}

function show(): void {
  transcribingChats.value = new Set(running.keys());
}
