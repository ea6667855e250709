import type { Line } from '../../../data/lines/line.ts';

/** So long a draft that was taken away waits for the finished line, which comes as an event of its own. */
const handOverMs = 250;

/**
 * The runtime posts an answer anew when others wrote while it streamed. So that nothing changes places or flickers
 * then, a draft stands behind those lines from the start, and the finished line takes over its row.
 */
export class SteadyDrafts {
  #drafts: Line[] = [];
  #leaving: { line: Line; until: number }[] = [];
  readonly #rowKeys = new Map<string, string>();

  constructor(private readonly onChange: () => void) {}

  keyOf(line: Line): string {
    return this.#rowKeys.get(line.id) ?? line.id;
  }

  arrange(lines: readonly Line[], now = Date.now()): readonly Line[] {
    const drafts = lines.filter(({ state }) => state === 'streaming');
    for (const line of this.#drafts) {
      if (lines.some(({ id }) => id === line.id)) continue;
      this.#leaving.push({ line, until: now + handOverMs });
      setTimeout(this.onChange, handOverMs + 1);
    }
    this.#drafts = drafts;
    this.#leaving = this.#leaving.filter(({ line, until }) => until > now && !this.#handOver(line, lines));
    if (drafts.length + this.#leaving.length === 0) return lines;
    // A line that waits for the link is stored only after the draft has ended.
    const waiting = lines.filter(({ meta }) => meta.pending);
    const others = lines.filter(({ state, meta }) => state !== 'streaming' && !meta.pending);
    return [...others, ...this.#leaving.map(({ line }) => line), ...drafts, ...waiting];
  }

  #handOver(draft: Line, lines: readonly Line[]): boolean {
    const heir = lines.findLast(({ runId, kind, seq }) => runId === draft.runId && kind === 'text' && seq >= draft.seq);
    if (!draft.runId || !heir || this.#rowKeys.has(heir.id)) return lines.some(({ id }) => id === draft.id);
    this.#rowKeys.set(heir.id, this.keyOf(draft));
    return true;
  }
}
