import { readFileSync } from 'node:fs';
import { relative } from 'node:path';
import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { attachmentOf } from '../../../common/records/message.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { othersFolder } from '../../security/gate/others-files.ts';
import { writeFiles } from '../../tools/tools.test-support.ts';
import { repairNotesOf } from '../../turns/repair-notes.ts';
import { noteColleagues, threadOfTurn } from '../../visibility/colleague-turn.ts';
import { sample } from '../samples.test-support.ts';
import { filesOfTurn } from './files-of-turn.ts';

test('a colleague gets what they see and what was made for them, and nothing of the owner’s chat', async () => {
  const { services, ben, ann, chat, say } = await testCompany();
  const [own, shared] = [chat([ben]), chat([ben], { people: [ann] })];
  const store = (text: string) => services.files.put(Buffer.from(text), `${text}.txt`);
  const [pay, plan, made] = [await store('pay'), await store('plan'), await store('made')];
  say(own, '', { attachments: [attachmentOf(pay)] });
  say(shared, '', { attachments: [attachmentOf(plan)] });
  services.media.record(made, shared);
  const { id: runId } = services.runs.start({ agentId: ben, trigger: 'message', conversationId: shared });
  noteColleagues(services, runId, [ann]);
  const handed = async (chatId?: string) => {
    const { attachments } = await filesOfTurn(services, { agentId: ben, runId, chatId }, [pay.id, plan.id, made.id]);
    return attachments.map(({ name }) => name);
  };
  expect(await handed(shared)).toEqual(['plan.txt', 'made.txt']);
  expect(await handed()).toEqual(['plan.txt', 'made.txt']);
  expect(await handed(own)).toEqual(['pay.txt', 'plan.txt', 'made.txt']);
});

test('somebody outside gets a file by its path only where the turn has made it, and no picture beside it', async () => {
  const { services, ben, chat } = await testCompany();
  const kim = 'ext:tg:42:Kim';
  const group = chat([ben]);
  services.chats.setMembers(group, { add: [kim] }, humanId);
  const { id: runId } = services.runs.start({ agentId: ben, trigger: 'message', conversationId: group });
  noteColleagues(services, runId, [kim]);
  const own = relative(services.paths.workspace, othersFolder(services, [kim]));
  const page = '<img src="../../plan.png">';
  writeFiles(services.paths.workspace, {
    'pins.txt': '4711',
    'plan.png': sample('picture.png'),
    [`${own}/page.html`]: page,
  });
  const handed = async (...refs: string[]) => {
    const { attachments, errors } = await filesOfTurn(services, { agentId: ben, runId, chatId: group }, refs);
    const texts = attachments.map(({ fileId }) => readFileSync(services.files.path(fileId), 'utf8'));
    return [...texts, ...errors];
  };
  expect(await handed('pins.txt', `${own}/page.html`)).toEqual([
    page,
    expect.stringContaining('not for everybody here'),
  ]);
  const body = '```ui\n{"type":"file","path":"pins.txt"}\n```';
  services.chats.send({ conversationId: group, authorId: ben, authorKind: 'agent', body, runId });
  const notes = () => repairNotesOf(services, ben, threadOfTurn(services, { runId }));
  await expect.poll(notes).toEqual([expect.stringContaining('not for everybody here')]);
});
