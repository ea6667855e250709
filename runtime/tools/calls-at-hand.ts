import type { JsonObject } from '../../common/json.ts';

export interface CallAtHand {
  name: string;
  args: JsonObject;
}

/** What a model has asked for in one answer, by turn: the calls that run, and those after them. One question may name all. */
export class CallsAtHand {
  readonly #calls = new Map<string, Set<CallAtHand>>();

  /** Gives the function that forgets them. */
  note(runId: string, calls: readonly CallAtHand[]): () => void {
    const known = this.#calls.get(runId) ?? new Set();
    if (calls.length > 0) this.#calls.set(runId, known);
    for (const call of calls) known.add(call);
    return () => {
      for (const call of calls) known.delete(call);
      if (known.size === 0) this.#calls.delete(runId);
    };
  }

  of(runId: string): CallAtHand[] {
    return [...(this.#calls.get(runId) ?? [])];
  }
}
