import type { Line } from '../../../data/lines/line.ts';

/** So long a draft that was taken away waits for the finished line, which comes as an event of its own. */
const handOverMs = 250;

/**
 * The runtime posts an answer anew when others wrote while it streamed. So that nothing changes places or flickers
 * then, it stands where it was begun, and takes over the draft's row: what was written meanwhile stays below it.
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
      const meta = { ...line.meta, begunAt: line.createdAt };
      this.#leaving.push({ line: { ...line, meta }, until: now + handOverMs });
      setTimeout(this.onChange, handOverMs + 1);
    }
    this.#drafts = drafts;
    this.#leaving = this.#leaving.filter(({ line, until }) => until > now && !this.#handOver(line, lines));
    return fromTheirBegin([...lines, ...this.#leaving.map(({ line }) => line)]);
  }

  #handOver(draft: Line, lines: readonly Line[]): boolean {
    const heir = lines.findLast(({ runId, kind, seq }) => runId === draft.runId && kind === 'text' && seq >= draft.seq);
    if (!draft.runId || !heir || this.#rowKeys.has(heir.id)) return lines.some(({ id }) => id === draft.id);
    this.#rowKeys.set(heir.id, this.keyOf(draft));
    return true;
  }
}

function fromTheirBegin(lines: readonly Line[]): readonly Line[] {
  if (lines.every(({ meta }) => meta.begunAt === undefined)) return lines;
  const placed: Line[] = [];
  for (const line of lines) {
    const { begunAt } = line.meta;
    const before = begunAt === undefined ? -1 : placed.findLastIndex((other) => begunOf(other) <= begunAt);
    placed.splice(begunAt === undefined ? placed.length : before + 1, 0, line);
  }
  return placed;
}

export function begunOf({ meta, createdAt }: Line): number {
  return meta.begunAt ?? createdAt;
}
