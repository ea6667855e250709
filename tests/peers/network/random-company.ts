import type { RuntimeProcess } from '../../support/runtime-process.ts';
import type { SyncedPc } from './synced-pc.ts';

type Kind = 'lines' | 'tasks' | 'chats';

/** One text that people on several PCs write anew over and over. Each word is written once, over the one it replaces. */
interface Text {
  kind: Kind;
  words: string[];
  replaced: Set<string>;
  isRemoved: boolean;
}

/** Does what people do, on whichever PC, and remembers which words they were told are stored. */
export class RandomCompany {
  readonly #texts: Text[] = [];
  #count = 0;

  constructor(
    readonly random: (below: number) => number,
    private readonly room: string,
  ) {}

  /** Writes something new, or over what stands on that PC. A PC that refuses or dies has stored nothing for sure. */
  async work(pc: SyncedPc): Promise<string> {
    const { runtime } = pc;
    const known = this.#texts[this.random(this.#texts.length * 2 || 1)];
    const word = `w${++this.#count}w`;
    if (!known) return this.#begin(runtime, word);
    const found = await this.#find(runtime, known);
    if (!found) return `${pc.host} has none of ${known.words}`;
    if (this.random(12) === 0 && known.kind !== 'chats') {
      known.isRemoved = true;
      await runtime.call(known.kind === 'lines' ? 'messages.delete' : 'tasks.remove', { id: found.id });
      return `${pc.host} removes ${found.word}`;
    }
    // Noted first: the PC may die after it has stored the word.
    known.words.push(word);
    if (known.kind === 'lines') await runtime.call('messages.edit', { id: found.id, body: word });
    else if (known.kind === 'tasks') await runtime.call('tasks.update', { id: found.id, patch: { title: word } });
    else await runtime.call('chats.update', { id: found.id, title: word });
    known.replaced.add(found.word);
    return `${pc.host} writes ${word} over ${found.word}`;
  }

  /** What is wrong with the words that stand in the end, on all PCs alike. */
  faults(records: Record<string, string[]>): string[] {
    const all = Object.values(records).flat().join('\n');
    return this.#texts.flatMap(({ kind, words, replaced, isRemoved }) => {
      const table = { lines: 'messages', tasks: 'tasks', chats: 'conversations' }[kind];
      const rows = (records[table] ?? []).filter((row) => words.some((word) => row.includes(`"${word}"`)));
      const stands = words.filter((word) => all.includes(`"${word}"`));
      if (rows.length > 1) return [`${kind}: ${stands} stand side by side`];
      if (rows.length === 0) return isRemoved || words.length === 0 ? [] : [`${kind}: ${words} are lost`];
      return stands.filter((word) => replaced.has(word)).map((word) => `${kind}: ${word} is back, of ${words}`);
    });
  }

  async #begin(runtime: RuntimeProcess, word: string): Promise<string> {
    const kind = (['lines', 'tasks', 'chats'] as const)[this.random(3)] ?? 'lines';
    if (kind === 'lines') await runtime.call('messages.send', { conversationId: this.room, body: word });
    else if (kind === 'tasks') await runtime.call('tasks.create', { title: word });
    else await runtime.call('chats.create', { title: word, agentIds: [] });
    this.#texts.push({ kind, words: [word], replaced: new Set(), isRemoved: false });
    return `${word} in ${kind}`;
  }

  async #find(runtime: RuntimeProcess, { kind, words }: Text): Promise<{ id: string; word: string } | undefined> {
    const [table, column] = {
      lines: ['messages', 'body'],
      tasks: ['tasks', 'title'],
      chats: ['conversations', 'title'],
    }[kind];
    const row = runtime.withData((db) =>
      db.get(`SELECT id, ${column} AS word FROM ${table} WHERE ${column} IN (${words.map(() => '?')})`, words),
    );
    return row && { id: String(row.id), word: String(row.word) };
  }
}
