import { expect, test } from 'vitest';
import type { Message } from '../../../common/records/message.ts';
import { insertRows } from '../../../tests/support/insert-rows.ts';
import { randomNumbers } from '../../../tests/support/random-numbers.ts';
import { timeForRuns } from '../../../tests/support/time-for-runs.ts';
import { appendLine } from '../../org/chats/lines/send-line.ts';
import { MessageStore } from '../../org/chats/stores/message-store.ts';
import type { Services } from '../../services.ts';
import { ConversationStore } from '../../storage/chats/conversation-store.ts';
import { unreadBy } from '../../storage/chats/line-conditions.ts';
import { checkAgreement } from './agreement.test-support.ts';
import { PlayedNetwork } from './played-network.test-support.ts';
import { PlayedPc } from './played-pc.test-support.ts';

// For a long run: PLAYS=2000 FIRST_PLAY=1000 npx vitest run --project modules runtime/sync/harness/random-reads
const [count, first] = [Number(process.env.PLAYS ?? 40), Number(process.env.FIRST_PLAY ?? 1)];

const chatId = '1.1.77';
const people = ['human', 'per_ann'];
/** It works on the first PC alone. */
const agent = 'ag_ben';

/** A chat on PCs that part and meet. */
class PlayedChat {
  readonly story: string[] = [];
  readonly pcs: readonly PlayedPc[];
  readonly #network: PlayedNetwork;
  readonly #seen = new Map([...people, agent].map((reader) => [reader, new Set<string>()]));
  #time = 1_000_000;
  #lines = 0;

  constructor(private readonly random: (below: number) => number) {
    const late = [0, random(2) * -5000, random(3) * 3000];
    this.pcs = late.map((ms, at) => new PlayedPc(`pc${at}`, () => this.#time + ms, at));
    this.#network = new PlayedNetwork(this.pcs);
  }

  async begin(): Promise<void> {
    const [{ db }] = this.pcs as [PlayedPc];
    insertRows(db, 'conversations', { id: chatId, title: 'Launch', created_at: 1 });
    for (const member_id of [...people, agent]) {
      const kind = people.includes(member_id) ? 'human' : 'agent';
      insertRows(db, 'members', { conversation_id: chatId, member_id, kind, joined_at: 1 });
    }
    await this.meetAll();
  }

  async step(): Promise<void> {
    const { random, pcs } = this;
    this.#time += 100 + random(3) * 1000;
    const [pc, other] = [random(3), random(3)].map((at) => pcs[at]) as [PlayedPc, PlayedPc];
    const person = people[random(4) === 0 ? 1 : 0] as string;
    const act = random(15);
    if (act < 5) this.#say(pc, 'ag_mara');
    else if (act < 6) this.#say(pc, person);
    else if (act < 9) this.#read(pc, person, random(4) > 0);
    else if (act < 10) this.#read(pcs[0] as PlayedPc, agent, true);
    else if (act < 11) this.#change(pc);
    else if (act < 12) for (let more = random(5) === 0 ? 45 : 2; more > 0; more--) this.#say(pc, 'ag_mara');
    else if (pc !== other) await this.#meet(pc, other);
  }

  async meetAll(): Promise<void> {
    const [a, b, c] = this.pcs as [PlayedPc, PlayedPc, PlayedPc];
    for (const pair of [
      [a, b],
      [b, c],
      [c, a],
      [a, b],
      [b, c],
    ] as const)
      await this.#meet(...pair);
  }

  /** Where a line is unread that they have seen, or read that they have not. */
  faults(): string[] {
    const wrong = [...people, agent].flatMap((reader) =>
      this.pcs.slice(0, reader === agent ? 1 : undefined).flatMap((pc) => {
        const sql = `SELECT m.id FROM messages m JOIN members own USING (conversation_id)
          WHERE own.member_id = ? AND m.author_id <> own.member_id AND ${unreadBy('own')} ORDER BY m.id`;
        const unread = pc.db.all(sql, [reader]).map(({ id }) => id);
        const unseen = this.#linesOn(pc).flatMap(({ id }) => (this.#seen.get(reader)?.has(id) ? [] : id));
        const isRight = unread.join() === unseen.sort().join();
        return isRight ? [] : `${reader} on ${pc.name}: unread ${unread}, never seen ${unseen}`;
      }),
    );
    return [...wrong, ...checkAgreement(this.pcs).differences];
  }

  #linesOn({ db }: PlayedPc): { id: string; seq: number }[] {
    return db.all('SELECT id, seq FROM messages WHERE conversation_id = ? ORDER BY seq', [chatId]);
  }

  #say(pc: PlayedPc, authorId: string): void {
    const id = `m${++this.#lines}`;
    const authorKind = people.includes(authorId) ? 'human' : 'agent';
    const rest = { kind: 'text', attachments: [], mentions: [], priority: 'normal', state: 'final', meta: {} };
    const line = { id, conversationId: chatId, authorId, authorKind, body: id, createdAt: pc.now(), ...rest };
    const chats = { conversationStore: new ConversationStore(pc.db), messageStore: new MessageStore(pc.db) };
    pc.db.tx(() => appendLine({ chats } as unknown as Services, line as unknown as Message));
    for (const shown of this.#linesOn(pc)) this.#seen.get(authorId)?.add(shown.id);
    this.story.push(`${pc.name}: ${authorId} says ${id}`);
  }

  #read(pc: PlayedPc, reader: string, isWhole: boolean): void {
    const lines = this.#linesOn(pc);
    const shown = lines.slice(0, isWhole ? undefined : this.random(lines.length) + 1);
    const last = shown.at(-1);
    if (!last) return;
    new ConversationStore(pc.db).advanceRead(chatId, reader, last.seq);
    for (const { id } of shown) this.#seen.get(reader)?.add(id);
    this.story.push(`${pc.name}: ${reader} reads up to ${last.id}`);
  }

  #change(pc: PlayedPc): void {
    const lines = this.#linesOn(pc);
    const line = lines[this.random(lines.length)];
    if (!line) return;
    const isGone = this.random(4) === 0;
    const sql = isGone ? 'DELETE FROM messages WHERE id = ?' : "UPDATE messages SET body = body || '!' WHERE id = ?";
    pc.db.run(sql, [line.id]);
    this.story.push(`${pc.name}: ${line.id} is ${isGone ? 'deleted' : 'edited'}`);
  }

  async #meet(pc: PlayedPc, other: PlayedPc): Promise<void> {
    this.story.push(`${pc.name} and ${other.name} meet`);
    await this.#network.meet(pc, other);
    for (const one of this.pcs) for (const link of this.#network.linksOf(one).values()) link.isSteady = false;
  }
}

test(
  'a line counts as read for somebody on all PCs once it stood before their eyes on one, and not before',
  async () => {
    const stories: string[] = [];
    for (let seed = first; seed < first + count; seed++) {
      const random = randomNumbers(seed);
      const chat = new PlayedChat(random);
      await chat.begin();
      for (let steps = 6 + random(20); steps > 0; steps--) await chat.step();
      await chat.meetAll();
      const [fault] = chat.faults();
      if (fault) stories.push(`play ${seed}: ${fault}\n${chat.story.join('\n')}`);
    }
    const [shortest = ''] = stories.sort((a, b) => a.length - b.length);
    expect(`${stories.length} of ${count} went wrong. ${shortest}`).toBe(`0 of ${count} went wrong. `);
  },
  timeForRuns(count),
);
