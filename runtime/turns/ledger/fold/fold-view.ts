import type { Message } from '../../../../common/records/message.ts';
import { isMeaningfulText } from '../../../../common/text/meaningful-text.ts';
import { isSplitThread } from '../../../../common/threads.ts';
import { inTurns } from '../../../../machine/in-turns.ts';
import type { Services } from '../../../services.ts';
import { type ContextItem, kindLetters, normalizeItemRef, refTarget } from '../context-item.ts';
import type { Mark } from '../item-marks.ts';

export const guestsContext = 'My context is in my own company: I see to it there.';

const bigTokens = 500;
const biggestNamed = 6;

/** A thread as the agent may fold it. In a `copy`, made for a part of split work, nothing is protected. */
export class FoldView {
  readonly #items: Map<string, ContextItem>;
  readonly #latest?: { runId: string; since: number };
  readonly #openWords: Set<string>;

  constructor(
    readonly services: Services,
    readonly agentId: string,
    readonly thread: string,
    private readonly options: { copy?: boolean; items?: ContextItem[] } = {},
  ) {
    const items = options.items ?? services.ledger.items(agentId, thread);
    this.#items = new Map(items.map((item) => [item.itemId, item]));
    const [newest, before] = services.runs.listTopLevel(agentId, 2);
    this.#latest = newest && before && { runId: newest.id, since: before.endedAt ?? before.startedAt ?? 0 };
    this.#openWords = this.#findOpenWords(items);
  }

  /** Oldest first, the hidden and condensed ones among them. */
  foldable(): ContextItem[] {
    return [...this.#items.values()].filter((item) => !this.foldBlocker(item));
  }

  biggest(): ContextItem[] {
    const big = this.foldable().filter(({ state, tokens }) => state === 'keep' && tokens >= bigTokens);
    return big.sort((a, b) => b.tokens - a.tokens).slice(0, biggestNamed);
  }

  /** The item that a reference means, or why there is none. */
  resolve(value: string): ContextItem | string {
    const number = value.trim();
    const ids = /^\d+$/.test(number)
      ? Object.values(kindLetters).map((letter) => letter + number)
      : [normalizeItemRef(value) ?? ''];
    const found = ids.flatMap((id) => this.#items.get(id) ?? []);
    if (found.length > 1) return `${found.map(({ itemId }) => itemId).join(' or ')}: give the id with its letter`;
    return found[0] ?? 'no such item';
  }

  foldBlocker({ itemId, runId, createdAt }: ContextItem): string | undefined {
    if (this.options.copy) return undefined;
    const latest = this.#latest;
    if (!latest || runId === latest.runId || createdAt > latest.since) return 'in my newest turn';
    return this.#openWords.has(itemId) ? "the person's newest message or instruction" : undefined;
  }

  lineOf(item: ContextItem): Message | undefined {
    const messageId = refTarget(item, 'msg');
    return messageId ? this.services.chats.message(messageId) : undefined;
  }

  mark(marks: Pick<Mark, 'itemId' | 'state' | 'condensed'>[]): void {
    const own = marks.map((mark) => ({ ...mark, by: 'fold' as const, reason: 'my own fold' }));
    for (const item of this.services.ledger.mark(this.agentId, this.thread, own)) this.#items.set(item.itemId, item);
  }

  #findOpenWords(items: readonly ContextItem[]): Set<string> {
    const ids = new Set<string>();
    for (const item of items.toReversed()) {
      const line = this.lineOf(item);
      if (!line || !isPersonsLine(line)) continue;
      ids.add(item.itemId);
      if (isMeaningfulText(line.body)) break;
    }
    return ids;
  }
}

/** The view, or the whole answer when there is none. */
export async function openFoldView(
  services: Services,
  agentId: string,
  thread: string | undefined,
): Promise<FoldView | string> {
  if (!thread) return 'This turn has no thread of mine: there is no context to fold.';
  if (isSplitThread(thread)) return "A part's context is not folded: it ends with its part.";
  const items = await inTurns(services.ledger.itemsInTurns(agentId, thread));
  return new FoldView(services, agentId, thread, { items });
}

function isPersonsLine({ kind, authorKind }: Message): boolean {
  return (kind === 'text' || kind === 'answer') && (authorKind === 'human' || authorKind === 'external');
}
