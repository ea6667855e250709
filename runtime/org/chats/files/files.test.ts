import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { appFileLimits } from '../../../../common/blocks/app-file-checks.ts';
import type { StoredFile } from '../../../../common/records/stored-file.ts';
import { mainThread } from '../../../../common/threads.ts';
import { sha256Hex } from '../../../../machine/encodings.ts';
import { sampleTask } from '../../../../tests/support/sample-task.ts';
import { testCompany } from '../../../../tests/support/test-company.ts';
import { sample } from '../../../media/samples.test-support.ts';
import { TasksRepo } from '../../../tasks/store/tasks-repo.ts';
import { repairNotesOf } from '../../../turns/repair-notes.ts';
import { storeLastFiles } from '../lines/publish-line.ts';
import { blockFilesOf, referencedFileIds, releaseBlockFiles } from './block-files.ts';
import { handBackFile } from './hand-back-file.ts';

const fileId = (digit: number) => String(digit).repeat(64);

test('the files of a line that a crash kept from being stored are stored at the next start', async () => {
  const { services, chat, say, heard, ben } = await testCompany();
  const [path, missing] = ['plan.txt', 'missing.txt'].map((name) => join(services.paths.workspace, name));
  writeFileSync(path!, 'one line');
  const room = chat([ben]);
  const [line] = [path, missing].map((named) => {
    const posted = say(room, 'Here it is', { authorId: ben });
    const block = JSON.stringify({ type: 'file', path: named, name: 'plan.txt' });
    services.chats.messageStore.update({ ...posted, body: `Here it is\n\n\`\`\`ui\n${block}\n\`\`\`` });
    return posted;
  });
  const updated = heard('message.updated');
  storeLastFiles(services);
  await vi.waitFor(() => expect(updated).toHaveLength(2));
  expect(services.chats.message(line!.id)?.body).toContain('"fileId"');
  // At each start, the agent would be told again of a file that it has long sent anew.
  expect(repairNotesOf(services, ben, mainThread)).toEqual([]);
});

test('an agent hears which files its engine had handed over when the app stopped', async () => {
  const { services, chat, heard, ben } = await testCompany();
  const room = chat([ben]);
  const files = [{ name: 'cake.png', dataBase64: sample('picture.png').toString('base64') }];
  const post = () => services.chats.postAgentMessage(room, ben, undefined, { body: 'Here', files });
  const created = heard('message.created');
  const { id } = post();
  await vi.waitFor(() => expect(created).toHaveLength(1));
  expect(services.chats.message(id)?.attachments).toMatchObject([{ name: 'cake.png' }]);
  storeLastFiles(services);
  expect(repairNotesOf(services, ben, mainThread)).toEqual([]);

  post();
  storeLastFiles(services);
  expect(repairNotesOf(services, ben, mainThread)).toEqual([
    expect.stringContaining('"Here" went out without cake.png'),
  ]);
  await vi.waitFor(() => expect(created).toHaveLength(2));
});

test('a mini-app hands back fitting files up to its limit; what is refused or not kept is cleaned up', async () => {
  const stored = new Map<string, StoredFile>();
  const reclaim = vi.fn();
  const { services, chat, say, ben } = await testCompany({ files: { get: (id) => stored.get(id), reclaim } });
  const { id: messageId } = say(chat([ben]), '```app todo\n<p>Record</p>\n```', { authorId: ben });
  const hand = (digit: number, name: string, mime: string, blockIndex = 0) => {
    stored.set(fileId(digit), {
      id: fileId(digit),
      name,
      mime,
      size: 10,
      createdAt: digit === 5 ? 1 : services.clock.now(),
    });
    return handBackFile(
      services,
      { messageId, blockIndex, fileId: fileId(digit) },
      { ...appFileLimits, blockFiles: 2 },
    );
  };
  expect(() => hand(5, 'old.png', 'image/png')).toThrow('To-do not found.');
  const widget = { type: 'app', messageId, index: 0 };
  new TasksRepo(services.db).insert(sampleTask('todo', { messageId, widget }), `blk:${messageId}:0`);
  expect(() => hand(5, 'old.png', 'image/png', 1)).toThrow('expected a mini-app to-do');

  expect(hand(1, 'clip.WEBM', 'audio/webm;codecs=opus')).toMatchObject({ count: 1, bytes: 10 });
  expect(hand(1, 'clip.webm', 'video/webm')).toMatchObject({ count: 1, bytes: 10 });
  expect(() => hand(2, 'notes.txt', 'image/png')).toThrow('Mini-apps can hand back audio');
  expect(hand(3, 'take.m4a', 'video/mp4')).toMatchObject({ count: 2, bytes: 30 });
  expect(() => hand(4, 'more.wav', 'audio/x-wav')).toThrow('This mini-app already stored 2 files.');

  const { ids } = blockFilesOf(services, messageId, 0);
  expect(referencedFileIds({ text: 'none' }, ids)).toEqual(ids);
  releaseBlockFiles(services, widget, referencedFileIds({ takes: [{ file: fileId(3) }] }, ids));
  expect(reclaim.mock.calls.flat(2)).toEqual([2, 4, 1].map(fileId));
  expect(services.kv.list('app_files')).toEqual([]);
});

test("an agent's files are stored before its line is announced; an edit or a deletion meanwhile wins", async () => {
  const { services, chat, heard, ben } = await testCompany();
  const reclaim = vi.spyOn(services.files, 'reclaim');
  writeFileSync(join(services.paths.workspace, 'plan.txt'), 'plan');
  const [plan, note] = [sha256Hex('plan'), sha256Hex('note')];
  const attachments = [{ fileId: note, name: 'a.txt', mime: 'text/plain', size: 4 }];
  const room = chat([ben]);
  const created = heard('message.created');
  const line = {
    body: '```ui\n{"type":"file","path":"plan.txt"}\n{"type":"file","path":"gone"}\n```',
    files: [1, 2].map(() => ({ name: 'a.txt', dataBase64: btoa('note') })),
  };
  const [kept, edited, deleted] = [1, 2, 3].map(() => services.chats.postAgentMessage(room, ben, undefined, line).id);
  expect(created).toEqual([]);
  services.chats.edit(edited!, 'Edited', ben);
  services.chats.removeMessage(deleted!, ben);

  await expect.poll(() => created).toHaveLength(2);
  await expect.poll(() => reclaim.mock.calls.flat(2)).toEqual(expect.arrayContaining([plan, note]));
  expect(created.sort((a, b) => a.seq - b.seq)).toMatchObject([
    { id: kept, body: expect.stringContaining(`"fileId":"${plan}"`), attachments },
    { id: edited, body: 'Edited', attachments },
  ]);
  expect(services.chats.messages(room)).toEqual(created);
  expect(services.kv.get('repair_notes', `${ben}:main`)).toEqual([
    '[file-error block 2: "gone" was not found] I check the path and send the block again.',
  ]);
});
