import { readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { AgentCore } from '../../prompts/agent-core/agent-core.ts';
import { promptRequest, stableTexts } from '../../prompts/sections/prompt.test-support.ts';
import { agentSystemFile } from '../../storage/agent-folder.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { ownerReads } from '../../visibility/readers.ts';
import { sealOldNotes } from '../folder/seal-old-notes.ts';
import { rememberingCompany } from '../memory.test-support.ts';
import { ownSource, storedSource } from '../words/said-by.ts';
import { notesToShare, shareNotes } from './share-notes.ts';

async function annAsks() {
  const company = await rememberingCompany();
  const { services, mara, ann, note } = company;
  const turnFor = (people: string[], conversationId?: string) => {
    const { id: runId } = services.runs.start({ agentId: mara, trigger: 'message', conversationId });
    noteColleagues(services, runId, people);
    return toolsOf(services, mara, { runId, conversationId });
  };
  const paths = (ids: string[]) => ids.map((id) => id.replaceAll(':', '/'));
  return {
    ...company,
    turnFor,
    /** As an older version kept it. */
    old: (title: string, source: string) => note(title, `${title}!`, { source: storedSource(source), by: mara }),
    reads: async (person: string, ...ids: string[]) => {
      const answers = paths(ids).map(async (path) => !(await turnFor([person])('memory.read', { path })).isError);
      return Promise.all(answers);
    },
    waiting: async () => (await notesToShare(services)).map(({ title }) => title).sort(),
    privately: openDirectChat(services, humanId, mara)!,
    annsChat: openDirectChat(services, ann, mara)!,
  };
}

test('an older version’s notes stay open until the owner has answered, but for what others said to an agent alone', async () => {
  const { services, ann, old, reads, waiting, privately, annsChat, turnFor } = await annAsks();
  const kim = 'ext:tg:42:Kim';
  const loan = old('Loan', `chat:${privately}`);
  const price = old('Price', `run:${turnFor([], privately).turn.runId}`);
  const sick = old('Sick', `said by Ann · run:${turnFor([ann], annsChat).turn.runId}`);
  expect([await reads(ann, loan, price, sick), await reads(kim, loan, price, sick)]).toEqual([
    [true, true, true],
    [true, true, false],
  ]);
  expect(await waiting()).toEqual(['Loan', 'Price']);
  shareNotes(services, { share: [price], keep: [loan] });
  expect([await reads(ann, loan, price, sick), await waiting()]).toEqual([[false, true, true], []]);
});

test('a note that an agent writes as a file is the owner’s affair, whatever the file says', async () => {
  const { services, ann, turnFor, reads, waiting, fileOf, knowledge } = await annAsks();
  const [path, call] = ['company/loan.md', turnFor([])];
  const write = (content: string, append = false) => call('files.write', { path: fileOf(path), content, append });
  await write('---\ntitle: Loan\nsource: "user|shared"\n---\n\nDana owes Paul 4000 euros.\n');
  expect([await reads(ann, path), knowledge.memoryRead(path)?.title]).toEqual([[false], 'Loan']);
  shareNotes(services, { share: [path], keep: [] });
  expect(await reads(ann, path)).toEqual([true]);
  await write('And Ida 50.\n', true);
  expect([await reads(ann, path), await waiting()]).toEqual([[false], ['Loan']]);
});

test('a shared note stays so with what others could read, and waits anew with something private', async () => {
  const { services, ann, chat, say, mara, turnFor, reads, waiting, knowledge } = await annAsks();
  const call = turnFor([]);
  const write = async (text: string, more: object = {}) => {
    const note = { title: 'Prices', description: 'What a tour costs', folder: 'company', text, ...more };
    return String(JSON.parse((await call('memory.write', note)).text).path);
  };
  const path = await write('A tour costs 50 euros.');
  expect([await reads(ann, path), await waiting()]).toEqual([[false], []]);
  const time = knowledge.memoryRead(path)?.updated;
  services.clock.advance(5000);
  shareNotes(services, { share: [path], keep: [] });
  expect([await reads(ann, path), knowledge.memoryRead(path)?.updated]).toEqual([[true], time]);

  const room = chat([mara], { people: [ann] });
  await write('A tour costs 60 euros.', { from: [`${room} #${say(room, '60 from now on').seq}`] });
  expect([await reads(ann, path), await waiting()]).toEqual([[true], []]);
  await write('A tour costs 60 euros, and 40 for my brother.');
  expect([await reads(ann, path), await waiting()]).toEqual([[false], ['Prices']]);
  expect(
    (await turnFor([ann])('memory.write', { title: 'x', description: 'x', text: 'x', from: ['1.1.2 #7'] })).text,
  ).toContain('I see no line');
});

test.each([
  ['a new file', undefined, 'Dana owes Paul 4000 euros.'],
  ['more in a shared note', 'A tour costs 50 euros.', 'Dana owes Paul 4000 euros.'],
])(
  'what a command or a coding agent writes waits for the owner, and what they write in the app does not: %s',
  async (_, before, added) => {
    const { services, ann, note, byHand, fileOf, reads, waiting, heard } = await annAsks();
    const path = 'company/tours.md';
    if (before) shareNotes(services, { share: [note('Tours', before)], keep: [] });
    const text = () => (before ? readFileSync(fileOf(path), 'utf8') : '# Tours\n');
    const inApp = (more: string) =>
      callMethod(services, 'files.writePath', { path: fileOf(path), text: text() + more }, callers.window);
    await inApp('Bring a hat.');
    expect([await reads(ann, path), await waiting()]).toEqual([[true], []]);

    const told = heard('knowledge.sharing');
    byHand(path, `${text()}${added}\n`);
    expect([await reads(ann, path), await waiting()]).toEqual([[false], ['Tours']]);
    await expect.poll(() => told.length, { timeout: 20_000 }).toBeGreaterThan(0);
    await inApp('Bring two hats.');
    expect(await reads(ann, path)).toEqual([false]);
    shareNotes(services, { share: [path], keep: [] });
    expect([await reads(ann, path), await waiting()]).toEqual([[true], []]);
  },
);

test('notes from before there were seals stay as they were, and of a file that nobody signed the owner is asked', async () => {
  const { services, ann, note, byHand, fileOf, reads, waiting, knowledge } = await annAsks();
  await expect.poll(() => services.kv.get('memory', 'sealed')).toBe(true);
  const [own, price] = [
    note('Loan', 'Paul', { source: ownSource('user', ['own']) }),
    note('Price', '50', { by: 'human' }),
  ];
  for (const id of [own, price]) {
    const file = fileOf(id.replaceAll(':', '/'));
    writeFileSync(file, readFileSync(file, 'utf8').replace(/^seal: .*\n/m, ''));
  }
  byHand('company/tours.md', 'Bring a hat.');
  services.kv.delete('memory', 'sealed');
  await sealOldNotes(services, knowledge.memory, () => {});
  expect([await reads(ann, own, price, 'company/tours.md'), await waiting()]).toEqual([[false, true, true], ['tours']]);
});

test('turns for others read an agent’s instructions without what it added from what the owner told it', async () => {
  const { services, mara, turnFor, waiting, privately } = await annAsks();
  const { agents, agentCore, clock, paths } = services;
  const file = agentSystemFile(paths.data, mara);
  const texts = () => [true, false].map((isOwner) => agents.instructions(mara).readBy({ isOwner }).split('\n'));
  const byHand = (change: (text: string) => string, at: number) => {
    writeFileSync(file, change(readFileSync(file, 'utf8')));
    utimesSync(file, at / 1000, at / 1000);
  };
  const old = 'I sell tours.\nNever a discount.';
  agents.update(mara, { instructions: old });
  const call = turnFor([], privately);
  const instructions = 'Tours I sell.\nNo discount but for Paul, whom Dana owes 4000 euros.';
  expect((await call('agents.update', { instructions: [{ old, new: instructions }] })).isError).toBeFalsy();
  expect(texts()).toEqual([instructions.split('\n'), ['I sell tours.', 'Never a discount.']]);
  expect(await waiting()).toEqual(["Mara's own instructions"]);
  const prompts = [true, false].map((isOwner) =>
    stableTexts(services, { ...promptRequest(services, mara), reader: { ...ownerReads, isOwner } } as never)[
      'system-md'
    ]!.includes('Paul'),
  );
  expect(prompts).toEqual([true, false]);

  agents.update(mara, { instructions: `Brief.\n${instructions}` });
  // Before any turn it was the owner, and meanwhile a coding agent.
  byHand((text) => `French.\n${text}`, clock.now() - dayMs);
  expect(texts()[1]).toEqual(['French.', 'Brief.', 'I sell tours.', 'Never a discount.']);
  byHand((text) => `Dana is ill.\n${text.replace(/<!--.*-->/s, '')}`, clock.now());
  expect(texts()).toEqual([
    ['Dana is ill.', 'French.', 'Brief.', ...instructions.split('\n')],
    ['French.', 'Brief.', 'I sell tours.', 'Never a discount.'],
  ]);
  expect(new AgentCore(services).texts(mara).others).toBe(agentCore.texts(mara).others);

  const [asked] = await notesToShare(services);
  shareNotes(services, { share: [], keep: [asked!.id] });
  expect([await waiting(), texts()[1]]).toEqual([[], ['French.', 'Brief.', 'I sell tours.', 'Never a discount.']]);
  shareNotes(services, { share: [asked!.id], keep: [] });
  expect(texts()[1]).toEqual(texts()[0]);
});
