import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../common/ids.ts';
import { personFromRow } from '../../common/records/person.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { randomNumbers } from '../../tests/support/random-numbers.ts';
import { timeForRuns } from '../../tests/support/time-for-runs.ts';
import type { StructuredRequest } from '../models/helper-calls/structured-runner.ts';
import { pinnedSection } from '../org/agent-texts/sections/pinned-section.ts';
import { openDirectChat } from '../org/chats/direct/open-direct-chat.ts';
import { notePath } from '../storage/memory-paths.ts';
import { PeopleStore } from '../storage/people-store.ts';
import { noteColleagues } from '../visibility/colleague-turn.ts';
import { companionCompany } from './companion/companion.test-support.ts';
import { noteColleaguesWords } from './companion/look/colleagues-words.ts';
import { shareNotes } from './knowledge/share-notes.ts';

const kim = 'ext:tg:42:Kim';
const bob = 'per_bob00000';
const everybody = [humanId, 'per_ann00000', bob, kim];
const steps = 30;
// For a long run: RUNS=200 FIRST_RUN=100 npx vitest run --project modules runtime/memory/random-hearers
const [count, first] = [Number(process.env.RUNS ?? 2), Number(process.env.FIRST_RUN ?? 1)];
const seeds = Array.from({ length: count }, (_, at) => first + at);

interface Fact {
  word: string;
  readers: string[];
  shared?: boolean;
}

/** Facts are told to Mara by everybody in chats of all kinds; she notes them, on their own or in what she has noted before. */
async function play(seed: number) {
  const company = await companionCompany();
  const { services, knowledge, mara, ann, agent, say, chat, zone, answer, subconscious, line, byHand, fileOf } =
    company;
  await expect.poll(() => services.kv.get('memory', 'sealed')).toBe(true);
  const random = randomNumbers(seed);
  const oneOf = <T>(all: readonly T[]): T => all[random(all.length)]!;
  new PeopleStore(services.db).save(
    personFromRow({ id: bob, name: 'Bob', status: 'active', created_at: 1, updated_at: 1 }),
  );
  const withKim = chat([mara]);
  services.chats.setMembers(withKim, { add: [kim] }, humanId);
  const chats = new Map([
    [openDirectChat(services, humanId, mara)!, [humanId]],
    [openDirectChat(services, ann, mara)!, [ann]],
    [chat([mara], { people: [ann] }), [humanId, ann]],
    [chat([mara], { people: [ann, bob] }), [humanId, ann, bob]],
    [withKim, [humanId, kim]],
  ]);
  const facts: Fact[] = [];

  const turnOf = (people: readonly string[], conversationId?: string) => {
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message', conversationId });
    noteColleagues(
      services,
      runId,
      people.filter((id) => id !== humanId),
    );
    return { runId, call: toolsOf(services, mara, { runId, conversationId }) };
  };

  async function tell(): Promise<void> {
    const [chatId, readers] = oneOf([...chats]);
    const speaker = oneOf(readers);
    const word = `zq${seed}x${facts.length}k`;
    const { seq } = say(chatId, `Remember ${word}.`, { authorId: speaker });
    const fact: Fact = { word, readers };
    facts.push(fact);
    const note = { title: `About ${word}`, description: `Of ${word}`, text: `It is ${word}.` };
    if (speaker === humanId && random(3) === 0) {
      const from = async () => ({ keep: [{ ...note, n: 0, kind: 'fact', folder: 'company', from: [numberOf(word)] }] });
      const numberOf = (said: string) => Number(new RegExp(`\\[(\\d+)\\][^\\n]*${said}`).exec(line())?.[1]);
      answer(from);
      await subconscious.beforeTurn({
        agent,
        thread: 'main',
        conversationId: chatId,
        said: `Remember ${word}.`,
        woke: '',
      });
      return;
    }
    const { call } = turnOf([speaker], chatId);
    const isNamed = random(3) > 0;
    if (!isNamed) fact.readers = [speaker];
    const from = isNamed ? { from: [`${chatId} #${seq}`] } : {};
    const old = speaker === humanId ? oneOf([undefined, ...(await knowledge.list()).slice(0, 5)]) : undefined;
    const folder = oneOf(['company', `agents/${mara}`, 'references']);
    const place = old
      ? { path: old.id, title: old.title, text: `${old.body}\n${note.text}` }
      : { folder, pinned: folder !== 'references' && speaker === humanId && random(4) === 0 };
    const written = await call('memory.write', { ...note, ...place, ...from });
    if (written.isError)
      expect([speaker, written.text]).toEqual([expect.not.stringMatching(humanId), expect.any(String)]);
  }

  /** A file that a command, a coding agent or the owner's editor writes, or the owner in the app. */
  async function writeFile(): Promise<void> {
    const word = `zq${seed}x${facts.length}k`;
    const isInApp = random(3) === 0;
    facts.push({ word, readers: isInApp ? everybody : [humanId] });
    const words = `It is ${word}.\n`;
    const old = oneOf([undefined, ...(await knowledge.list()).slice(0, 5)]);
    const read = (id: string) => readFileSync(fileOf(notePath(id)), 'utf8');
    // Whoever writes a new one may copy another's front matter.
    const copied = old && !isInApp && random(2) ? /^---.*?\n---\n/s.exec(read(old.id))?.[0] : undefined;
    const head = copied?.replace(/^(?:title|description): .*\n/gm, '');
    const path = old && !head ? notePath(old.id) : `company/${word}.md`;
    const text = old && !head ? read(old.id) + words : `${head ?? ''}About ${word}\n${words}`;
    if (isInApp) await callMethod(services, 'files.writePath', { path: fileOf(path), text }, callers.window);
    else byHand(path, text);
  }

  async function share(): Promise<void> {
    const note = oneOf(await knowledge.list());
    if (!note) return;
    shareNotes(services, { share: [note.id], keep: [] });
    for (const fact of facts) fact.shared ||= note.body.includes(fact.word);
  }

  /** All that a turn for these people comes by, in every way there is. */
  async function heard(people: readonly string[]): Promise<string> {
    const { runId, call } = turnOf(people);
    const notes = await knowledge.list({ limit: 500 });
    const texts = [pinnedSection(services, { agent, runId }, zone)];
    const ask = async (tool: string, args: object) => texts.push((await call(tool, { ...args })).text);
    for (const { id } of notes) {
      const path = id.replaceAll(':', '/');
      await ask('memory.read', { path: random(2) ? path : path.replace(/\.md$/, '') });
      await ask('knowledge.open', { id: `note:${id}` });
      if (random(4) === 0) await ask('files.read', { path: join(knowledge.memoryRoot, path) });
    }
    for (const folder of ['company', `agents/${mara}`, 'references/human', 'company/pinned'])
      await ask('memory.browse', { folder });
    for (const query of ['remember about', 'It is', ...facts.slice(-5).map(({ word }) => word)]) {
      await ask('knowledge.find', { query });
      await ask('vector.search', { query, in: ['memory'] });
    }
    const runner = async ({ prompt }: StructuredRequest) => ({ text: '{}', by: String(texts.push(prompt)) });
    for (const conversationId of people.includes(humanId) ? [] : chats.keys())
      await noteColleaguesWords(services, { agent, thread: 'main', runId, conversationId }, runner, {
        heard: () => new Map(),
      });
    await ask('files.search', { query: 'zq', content: true, path: join(knowledge.memoryRoot, 'company') });
    return texts.join('\n');
  }

  return { ...company, facts, tell, writeFile, share, heard, random };
}

test.each(seeds)(
  'nobody hears of what they could not read, and the owner of all: game %i',
  async (seed) => {
    const { ann, knowledge, facts, tell, writeFile, share, heard, random } = await play(seed);
    for (let step = 0; step < steps; step++) await [share, writeFile, writeFile, tell][Math.min(random(12), 3)]!();
    const notes = (await knowledge.list({ limit: 500 })).map(({ body }) =>
      facts.filter(({ word }) => body.includes(`${word}.`)),
    );
    for (const people of [[ann], [bob], [kim], [ann, bob], [humanId]]) {
      const all = await heard(people);
      const isOpen = ({ readers, shared }: Fact) =>
        shared || people.includes(humanId) || people.every((id) => readers.includes(id));
      const open = notes.filter((note) => note.every(isOpen)).flat();
      // A question that was asked may be repeated, but not in these words.
      const known = facts.filter(({ word }) => all.includes(`It is ${word}.`) || all.includes(`About ${word}`));
      const words = (some: Fact[]) => some.map(({ word }) => word).sort();
      expect([people, words(known)]).toEqual([people, words(open)]);
    }
  },
  timeForRuns(1),
);
