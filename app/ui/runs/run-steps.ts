import { batch, signal } from '@preact/signals';
import { asNumber, asText, trimmed } from '../../../common/json.ts';
import type { RunItem } from '../../../common/records/run.ts';

/** A step as it is shown: a tool call with its result once there is one, or any other item. */
export interface RunEntry {
  item: RunItem;
  result?: RunItem;
}

const chunkSize = 50;

/** The shown steps of one run. They stand in chunks, so that one more step costs the same in a run of any length. */
export class RunSteps {
  readonly chunks = signal<readonly (readonly RunEntry[])[]>([]);
  /** By call id: the latest call, since some providers use an id again. */
  readonly #calls = new Map<string, RunEntry>();
  /** The pieces of a long answer, by number. */
  readonly #answer = new Map<number, RunItem>();

  putAll(items: readonly RunItem[]): void {
    batch(() => {
      for (const item of items.toSorted((a, b) => a.seq - b.seq)) this.put(item);
    });
  }

  /** Takes a new item, or a newer state of a known one. */
  put(given: RunItem): void {
    const item = this.#withWholeAnswer(given);
    const callId = asText(item.data.callId);
    const call = this.#calls.get(callId);
    let entry: RunEntry = { item };
    if (call && item.kind === 'tool_result') entry = { item: call.item, result: item };
    else if (call?.item.id === item.id) entry = { item, result: call.result };
    if (callId && entry.item.kind === 'tool_call') this.#calls.set(callId, entry);
    if (isShownEntry(entry)) this.#place(entry);
  }

  /** The pieces show as one step, in the place of the first. */
  #withWholeAnswer(item: RunItem): RunItem {
    const part = item.kind === 'note' && item.data.answer === true ? asNumber(item.data.part) : undefined;
    if (part === undefined) return item;
    this.#answer.set(part, item);
    const first = this.#answer.get(1);
    const pieces = [...this.#answer].sort(([a], [b]) => a - b).map(([, { data }]) => asText(data.text));
    return first ? { ...first, data: { ...first.data, text: pieces.join('') } } : item;
  }

  #place(entry: RunEntry): void {
    const { id, seq } = entry.item;
    const chunks = this.chunks.peek();
    const begins = ([first]: readonly RunEntry[]) => first !== undefined && first.item.seq <= seq;
    const index = Math.max(0, chunks.findLastIndex(begins));
    const chunk = chunks[index] ?? [];
    const at = chunk.findLastIndex(({ item }) => item.seq <= seq);
    const known = chunk[at]?.item.id === id;
    const opensChunk = !known && index === chunks.length - 1 && at === chunk.length - 1 && chunk.length >= chunkSize;
    this.chunks.value = opensChunk
      ? [...chunks, [entry]]
      : chunks.toSpliced(index, 1, known ? chunk.with(at, entry) : chunk.toSpliced(at + 1, 0, entry));
  }
}

/** The newest entries, and how many stand before them. */
export function lastWindow(chunks: readonly (readonly RunEntry[])[], size: number) {
  const shown = chunks
    .slice(-Math.ceil(size / chunkSize) - 1)
    .flat()
    .slice(-size);
  return { shown, hidden: chunks.reduce((count, { length }) => count + length, 0) - shown.length };
}

function isShownEntry({ item: { kind, data } }: RunEntry): boolean {
  if (kind === 'reasoning') return trimmed(data.summary) !== '';
  return !(kind === 'note' && data.answer === true && (asNumber(data.part) ?? 1) > 1);
}
