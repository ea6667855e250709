import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { toolsOf } from '../../../tests/support/call-tool.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { noteColleagues } from '../../visibility/colleague-turn.ts';
import { rememberingCompany } from '../memory.test-support.ts';
import { storedSource } from '../words/said-by.ts';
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
