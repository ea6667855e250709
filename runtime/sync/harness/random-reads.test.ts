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
import { PlayedNetwork } from './played-network.test-support.ts';
import { PlayedPc } from './played-pc.test-support.ts';

// For a long run: PLAYS=2000 FIRST_PLAY=1000 npx vitest run --project modules runtime/sync/harness/random-reads
const [count, first] = [Number(process.env.PLAYS ?? 40), Number(process.env.FIRST_PLAY ?? 1)];

const people = ['human', 'per_ann'];
const chatId = '1.1.77';

/** What people read on PCs that part and meet. Says what went wrong, and how it came to that. */
async function play(seed: number): Promise<string[]> {
  const random = randomNumbers(seed);
  let time = 1_000_000;
  const clocks = [0, random(2) * -5000, random(3) * 3000];
  const pcs = clocks.map((late, at) => new PlayedPc(`pc${at}`, () => time + late, at));
  const network = new PlayedNetwork(pcs);
  const some = () => pcs[random(pcs.length)] as PlayedPc;
  const story: string[] = [];
  /** By person: the lines that stood before their eyes. */
  const seen = new Map(people.map((person) => [person, new Set<string>()]));
  let lines = 0;

  const linesOn = ({ db }: PlayedPc, upTo = Number.MAX_SAFE_INTEGER) =>
    db.all<{ id: string; seq: number }>(
      'SELECT id, seq FROM messages WHERE conversation_id = ? AND seq <= ? ORDER BY seq',
      [chatId, upTo],
    );
  const look = (pc: PlayedPc, person: string, upTo?: number) => {
    for (const { id } of linesOn(pc, upTo)) seen.get(person)?.add(id);
  };
  const say = (pc: PlayedPc, authorId: string) => {
    const id = `m${++lines}`;
    const authorKind = people.includes(authorId) ? 'human' : 'agent';
    const rest = { kind: 'text', attachments: [], mentions: [], priority: 'normal', state: 'final', meta: {} };
    const line = { id, conversationId: chatId, authorId, authorKind, body: id, createdAt: pc.now(), ...rest };
    const chats = { conversationStore: new ConversationStore(pc.db), messageStore: new MessageStore(pc.db) };
    pc.db.tx(() => appendLine({ chats } as unknown as Services, line as unknown as Message));
    look(pc, authorId);
    story.push(`${pc.name}: ${authorId} says ${id}`);
  };
  const read = (pc: PlayedPc, person: string, isWhole: boolean) => {
    const there = linesOn(pc);
    const last = isWhole ? there.at(-1) : there[random(there.length)];
    if (!last) return;
    new ConversationStore(pc.db).advanceRead(chatId, person, last.seq);
    look(pc, person, last.seq);
    story.push(`${pc.name}: ${person} reads up to ${last.id}`);
  };
  const change = (pc: PlayedPc) => {
    const there = linesOn(pc);
    const line = there[random(there.length)];
    if (!line) return;
    const isGone = random(4) === 0;
    pc.db.run(isGone ? 'DELETE FROM messages WHERE id = ?' : "UPDATE messages SET body = body || '!' WHERE id = ?", [
      line.id,
    ]);
    story.push(`${pc.name}: ${line.id} is ${isGone ? 'deleted' : 'edited'}`);
  };
  const meet = async (pc: PlayedPc, to: PlayedPc) => {
    if (pc === to) return;
    story.push(`${pc.name} and ${to.name} meet`);
    await network.meet(pc, to);
    // Each line goes on by itself from here.
    for (const one of pcs)
      for (const link of network.linksOf(one).keys()) network.linksOf(one).get(link)!.isSteady = false;
  };

  const [home] = pcs as [PlayedPc];
  insertRows(home.db, 'conversations', { id: chatId, title: 'Launch', created_at: 1 });
  for (const member_id of people)
    insertRows(home.db, 'members', { conversation_id: chatId, member_id, kind: 'human', joined_at: 1 });
  for (const pc of pcs) await meet(home, pc);
  story.length = 0;
  const steps = 6 + random(20);
  for (let step = 0; step < steps; step++) {
    time += 100 + random(3) * 1000;
    const [pc, person, act] = [some(), people[random(4) === 0 ? 1 : 0] as string, random(14)];
    if (act < 5) say(pc, 'ag_mara');
    else if (act === 5) say(pc, person);
    else if (act === 12) change(pc);
    else if (act === 13) for (let more = random(5) === 0 ? 45 : 2; more > 0; more--) say(pc, 'ag_mara');
    else if (act < 9) read(pc, person, random(4) > 0);
    else await meet(pc, some());
  }
  for (let round = 0; round < 3; round++)
    for (const [pc, to] of [
      [0, 1],
      [1, 2],
      [2, 0],
    ] as const)
      await network.meet(pcs[pc]!, pcs[to]!);
  return people.flatMap((person) =>
    pcs.flatMap((pc) => {
      const sql = `SELECT m.id FROM messages m JOIN members own USING (conversation_id)
        WHERE own.member_id = ? AND m.author_id <> own.member_id AND ${unreadBy('own')} ORDER BY m.created_at`;
      const unread = pc.db.all(sql, [person]).map(({ id }) => String(id));
      const all = linesOn(pc).map(({ id }) => id);
      const missed = all.filter((id) => !seen.get(person)?.has(id)).sort();
      const wrong = missed.join() !== [...unread].sort().join();
      return wrong
        ? [`play ${seed}, ${person} on ${pc.name}: unread ${unread}, never seen ${missed}\n${story.join('\n')}`]
        : [];
    }),
  );
}

test(
  'a line counts as read for somebody on all PCs once it stood before their eyes on one, and not before',
  async () => {
    const faults: string[] = [];
    let plays = 0;
    for (let seed = first; seed < first + count; seed++) {
      const wrong = await play(seed);
      faults.push(...wrong.slice(0, 1));
      if (wrong.length > 0) plays++;
    }
    const shortest = faults.sort((a, b) => a.length - b.length).slice(0, 2);
    expect(`${plays} of ${count}\n${shortest.join('\n\n')}`).toBe(`0 of ${count}\n`);
  },
  timeForRuns(count),
);
