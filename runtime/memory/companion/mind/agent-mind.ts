import { dropUndefined } from '../../../../common/columns.ts';
import type { KnowledgeItem } from '../../../../common/records/knowledge.ts';
import type { WordsBound } from '../../../models/helper-calls/bound-words.ts';
import type { TextConversation } from '../../../models/helper-calls/text-conversation.ts';
import type { Services } from '../../../services.ts';
import { noteReader } from '../../finder/reach.ts';
import { notePath } from '../../folder/memory-paths.ts';
import { inFolders } from '../../search/knowledge-query.ts';
import { isThoughtsPath } from '../../thoughts.ts';
import { isFixedNote } from '../author.ts';
import { noteLine } from './note-line.ts';

/** Something that the model may point at or update. It knows it by its number only. */
interface MindEntry {
  key: string;
  /** The call by which the agent opens it. */
  open: string;
  /** The id of the memory note that it is. */
  note?: string;
  /** The companion must never update it. */
  fixed?: boolean;
}

/** What one conversation of the companion about one agent has been told. */
export class AgentMind {
  readonly entries = new Map<number, MindEntry>();
  readonly numbers = new Map<string, number>();
  readonly shown = new Set<number>();
  /** By key: the memory changes not yet told, the latest last. */
  readonly changes = new Map<string, { number: number; line: string }>();
  /** By chat: the highest seq fetched. */
  readonly seen = new Map<string, number>();
  /** What a note may be from, by its number: a chat's line, or what woke a turn without one. */
  readonly told = new Map<number, { messageId?: string }>();
  /** Notes that were not kept, and why: not yet told. */
  refused: string[] = [];
  /** The person's own words in the last lines sent. */
  recent: { person: string; chat?: string }[] = [];
  lines = 0;
  /** The input tokens of the conversation. */
  tokens = 0;
  /** The model of the last answer. */
  by = '';
  chat?: TextConversation;

  constructor(
    readonly agentId: string,
    /** The memory folders that the agent reads; the empty path is the whole memory. */
    readonly reach: readonly string[],
    public lastAt: number,
    /** Where the words that it is told may go. */
    readonly bound: WordsBound = {},
  ) {}

  /** Gives the entry's number, which a key keeps for the whole conversation. */
  enter(entry: MindEntry): number {
    const number = this.numbers.get(entry.key) ?? this.numbers.size + 1;
    this.numbers.set(entry.key, number);
    this.entries.set(number, entry);
    return number;
  }

  show(entry: MindEntry): number {
    const number = this.enter(entry);
    this.shown.add(number);
    return number;
  }

  /** Gives the number under which the model names it. */
  tell(messageId?: string): number {
    const number = this.told.size + 1;
    this.told.set(number, dropUndefined({ messageId }));
    return number;
  }

  entry(number: unknown): MindEntry | undefined {
    return typeof number === 'number' ? this.entries.get(number) : undefined;
  }

  noteWritten(services: Services, item: KnowledgeItem): void {
    if (item.expiredAt !== undefined || isThoughtsPath(notePath(item.id)) || !inFolders(notePath(item.id), this.reach))
      return;
    // The agent may have left a chat since the conversation was opened.
    if (!noteReader(services, this)(item)) return;
    const verb = this.numbers.has(item.id) ? 'changed' : 'written';
    const number = this.enter(noteEntry(item));
    this.#change(item.id, number, `${verb}: ${noteLine(services, this.agentId, number, item)}`);
  }

  noteRemoved(id: string): void {
    const number = this.numbers.get(id);
    if (number === undefined) return;
    this.entries.delete(number);
    this.#change(id, number, `forgotten: #${number}`);
  }

  #change(key: string, number: number, line: string): void {
    this.changes.delete(key);
    this.changes.set(key, { number, line });
  }
}

export function noteEntry(item: KnowledgeItem): MindEntry {
  return { key: item.id, open: `knowledge.open "note:${item.id}"`, note: item.id, fixed: isFixedNote(item) };
}
