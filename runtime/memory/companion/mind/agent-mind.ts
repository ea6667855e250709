import { dropUndefined } from '../../../../common/columns.ts';
import type { KnowledgeItem } from '../../../../common/records/knowledge.ts';
import type { WordsBound } from '../../../models/helper-calls/bound-words.ts';
import type { TextConversation } from '../../../models/helper-calls/text-conversation.ts';
import { besideTurns } from '../../../models/home/home-notes.ts';
import type { Services } from '../../../services.ts';
import { notePath } from '../../../storage/memory-paths.ts';
import { noteReader } from '../../finder/note-reader.ts';
import { inFolders } from '../../search/knowledge-query.ts';
import { isThoughtsPath } from '../../thoughts.ts';

/** Something that the model may point at or update. It knows it by its number only. */
interface MindEntry {
  key: string;
  /** The call by which the agent opens it. */
  open: string;
  /** The id of the memory note that it is. */
  note?: string;
}

/** What one conversation of the companion about one agent has been told. */
export class AgentMind {
  readonly entries = new Map<number, MindEntry>();
  readonly numbers = new Map<string, number>();
  /** By number: the version that the model has been shown. */
  readonly shown = new Map<number, number>();
  /** The numbers of the entries that changed and were not yet told, by key, the latest last. */
  readonly changes = new Map<string, number>();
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
    readonly bound: WordsBound,
  ) {}

  /** Gives the entry's number, which a key keeps for the whole conversation. */
  enter(entry: MindEntry): number {
    const number = this.numbers.get(entry.key) ?? this.numbers.size + 1;
    this.numbers.set(entry.key, number);
    this.entries.set(number, entry);
    return number;
  }

  /** `version`: of a text that may change. */
  show(entry: MindEntry, version = 0): number {
    const number = this.enter(entry);
    this.shown.set(number, version);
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
    // An expired note is a version of itself.
    if (item.expiredAt !== undefined) for (const id of [item.id, item.supersedes]) this.noteRemoved(id);
    else if (
      !isThoughtsPath(notePath(item.id)) &&
      inFolders(notePath(item.id), this.reach) &&
      // The agent may have left a chat since the conversation was opened.
      noteReader(services, besideTurns(this.agentId))(item)
    )
      this.#change(item.id, this.enter(noteEntry(item)));
  }

  noteRemoved(id = ''): void {
    const number = this.numbers.get(id);
    if (number === undefined) return;
    this.entries.delete(number);
    this.#change(id, number);
  }

  #change(key: string, number: number): void {
    this.changes.delete(key);
    this.changes.set(key, number);
  }
}

export function noteEntry(item: KnowledgeItem): MindEntry {
  return { key: item.id, open: `knowledge.open "note:${item.id}"`, note: item.id };
}
