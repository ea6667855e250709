import { agentId, type Place, places } from './places.ts';
import type { SyncedPc } from './synced-pc.ts';

/** One text that people on several PCs write anew over and over. Each word is written once, over the one it replaces. */
interface Text {
  kind: string;
  place: Place;
  /** The first one names a file. */
  words: string[];
  /** Those that the person was told are stored. */
  stored: Set<string>;
  replaced: Set<string>;
  /** The word that somebody saw when writing another one over it. */
  seen: Map<string, string>;
  isRemoved: boolean;
}

/** Does what people do, on whichever PC, and remembers which words they were told are stored. */
export class RandomCompany {
  readonly #texts: Text[] = [];
  readonly #asked = new Set<string>();
  #count = 0;

  constructor(readonly random: (below: number) => number) {
    // What is there from the beginning has no word yet.
    for (const kind of ['setting', 'agentText']) this.#add(kind);
  }

  /** Writes something new, or over what stands on that PC. A PC that refuses or dies has stored nothing for sure. */
  async work(pc: SyncedPc): Promise<string> {
    const word = `w${++this.#count}w`;
    if (this.random(12) === 0) return this.#ask(pc, word);
    if (this.random(25) === 0) return this.#move(pc);
    if (this.random(25) === 0) return this.#invite(pc);
    if (this.random(8) === 0) return this.#discuss(pc, word);
    const known = this.#texts[this.random(this.#texts.length * 2)];
    return known ? this.#goOn(pc, known, word) : this.#begin(pc, word);
  }

  async #begin(pc: SyncedPc, word: string): Promise<string> {
    const kinds = Object.keys(places).filter((kind) => places[kind]?.begin && knows(pc, places[kind]));
    const kind = kinds[this.random(kinds.length)] ?? '';
    const text = this.#add(kind);
    text.words.push(word);
    await text.place.begin?.(pc, word);
    text.stored.add(word);
    return `${pc.host} begins ${word} in ${kind}`;
  }

  async #goOn(pc: SyncedPc, text: Text, word: string): Promise<string> {
    const { kind, place, words, replaced, seen, stored } = text;
    const found = knows(pc, place) && place.find(pc, words);
    if (!found) return `${pc.host} has none of ${words} in ${kind}`;
    if (place.remove && this.random(12) === 0) {
      text.isRemoved = true;
      await place.remove(pc, found.at);
      return `${pc.host} removes ${found.word}`;
    }
    // Noted first: the PC may die after it has stored the word.
    words.push(word);
    seen.set(word, found.word);
    await place.write(pc, found.at, word);
    stored.add(word);
    replaced.add(found.word);
    return `${pc.host} writes ${word} over ${found.word} in ${kind}`;
  }

  /** Asks the agent something, wherever it works. */
  async #ask(pc: SyncedPc, word: string): Promise<string> {
    const memberId = agentId(pc);
    if (!memberId) return `${pc.host} knows no agent`;
    const { id } = await pc.runtime.call('chats.direct', { memberId });
    await pc.runtime.call('messages.send', { conversationId: id, body: word });
    this.#asked.add(word);
    return `${pc.host} asks ${word}`;
  }

  async #move(pc: SyncedPc): Promise<string> {
    const id = agentId(pc);
    const pcs = (await pc.runtime.call('devices.list')).filter(({ kind }) => kind === 'pc');
    const to = pcs[this.random(pcs.length)];
    if (!id || !to) return `${pc.host} knows no agent`;
    await pc.runtime.call('agents.update', { id, patch: { deviceId: to.self ? null : to.id } });
    return `${pc.host} moves the agent to device ${to.n}`;
  }

  /** Lets the agent into a chat, or out of it. */
  async #invite(pc: SyncedPc): Promise<string> {
    const chats = this.#texts.filter(({ kind }) => kind === 'chats');
    const chat = chats[this.random(chats.length)];
    const [found, agent] = [chat?.place.find(pc, chat.words), agentId(pc)];
    if (!chat || !found || !agent) return `${pc.host} has no such chat`;
    const id = found.at;
    const { members } = await pc.runtime.call('chats.get', { id });
    const isIn = members.some(({ memberId }) => memberId === agent);
    await pc.runtime.call('chats.members', { id, [isIn ? 'remove' : 'add']: [agent] });
    return `${pc.host} ${isIn ? 'takes the agent out of' : 'lets the agent into'} ${chat.words}`;
  }

  /** Opens a to-do, and at times writes there. Nobody misses those words: the to-do may be deleted meanwhile. */
  async #discuss(pc: SyncedPc, word: string): Promise<string> {
    const tasks = this.#texts.filter(({ kind }) => kind === 'tasks');
    const task = tasks[this.random(tasks.length)];
    const taskId = task?.place.find(pc, task.words)?.at;
    if (!taskId) return `${pc.host} has no such to-do`;
    const { id } = await pc.runtime.call('chats.thread', { taskId });
    if (this.random(2) === 0) await pc.runtime.call('messages.send', { conversationId: id, body: `about ${word}` });
    return `${pc.host} opens the to-do ${task.words}`;
  }

  #add(kind: string): Text {
    const place = places[kind] as Place;
    const sets = { stored: new Set<string>(), replaced: new Set<string>(), seen: new Map<string, string>() };
    const text = { kind, place, words: [], ...sets, isRemoved: false };
    this.#texts.push(text);
    return text;
  }

  /** The questions that the agent has not answered once. Only PCs that could not see each other may both have done it. */
  unanswered(pcs: readonly SyncedPc[]): string[] {
    const sql = `SELECT body FROM messages JOIN runs ON runs.id = run_id
      WHERE author_kind = 'agent' AND runs.device_id IS NULL`;
    const answers = pcs.map(({ runtime }) => runtime.withData((db) => db.all(sql).map(({ body }) => String(body))));
    // A move ends a turn in the middle, and the next one goes on. A model knows then what it had read; this one repeats only
    // what is new to it.
    const cutSql = `SELECT title FROM context_items JOIN runs ON runs.id = run_id
      WHERE ref GLOB 'msg:*' AND status = 'interrupted'`;
    const cut = pcs.flatMap(({ runtime }) =>
      runtime.withData((db) => db.all(cutSql).map(({ title }) => String(title))),
    );
    return [...this.#asked].flatMap((word) => {
      const times = answers.map((bodies) => bodies.filter((body) => body.includes(word)).length);
      const most = Math.max(...times);
      return most === 1 || (most === 0 && cut.includes(word))
        ? []
        : [`${word} was answered ${times.join(' and ')} times`];
    });
  }

  /** Chats of deleted to-dos, and stamps that were left out though no PC has lost any data. */
  leftBehind(pcs: readonly SyncedPc[]): string[] {
    const rooms = `SELECT id FROM conversations WHERE id NOT IN (SELECT id FROM tasks)
      AND id IN (SELECT key FROM sync_units WHERE kind = 'tasks')`;
    const leaps = 'SELECT counter AS id FROM stamp_counters WHERE counter > 1000000';
    return pcs.flatMap(({ host, runtime }) =>
      runtime.withData((db) => [...db.all(rooms), ...db.all(leaps)].map(({ id }) => `${host}: ${id}`)),
    );
  }

  /** What is wrong with the words that stand in the end, on all PCs alike. */
  faults(pc: SyncedPc): string[] {
    const texts = new Map(Object.entries(places).map(([kind, place]) => [kind, place.all(pc)]));
    return this.#texts.flatMap((text) => faultsOf(text, texts.get(text.kind) ?? [], pc));
  }
}

const knows = (pc: SyncedPc, { kind }: Place) => !kind || kind !== pc.lacks;

function faultsOf(text: Text, texts: readonly string[], pc: SyncedPc): string[] {
  const { kind, place, words, stored, replaced, isRemoved } = text;
  const holds = (text: string, word: string) => text.includes(word);
  const holding = texts.filter((text) => words.some((word) => holds(text, word)));
  const stands = words.filter((word) => holding.some((text) => holds(text, word)));
  const back = stands
    .filter((word) => replaced.has(word) && !mayStandBeside(text, word, pc))
    .map((word) => `${kind}: ${word} is back, of ${words}`);
  if (isRemoved || stored.size === 0) return back;
  if (stands.length === 0) return [`${kind}: ${words} are lost`];
  if (!place.keeps && holding.length > 1) return [`${kind}: ${stands} stand side by side`];
  const lost = place.keeps === 'all' ? [...stored].filter((word) => !replaced.has(word) && !stands.includes(word)) : [];
  return [...back, ...lost.map((word) => `${kind}: ${word} is lost, of ${words}`)];
}

/**
 * Of two words written apart, one is kept beside the other. Somebody who hears of it later may have written over that word
 * in its old place: the copy stays, for others may have read it there. A word that all others had seen gets no copy.
 */
function mayStandBeside({ place, words, seen }: Text, word: string, pc: SyncedPc): boolean {
  const follows = (later: string | undefined, earlier: string): boolean =>
    later !== undefined && (later === earlier || follows(seen.get(later), earlier));
  const wasApart = words.some((other) => !follows(other, word) && !follows(word, other));
  return place.keeps !== undefined && wasApart && place.find(pc, words)?.word !== word;
}
