import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { Message } from '../../../common/records/message.ts';
import type { CallerScope } from '../../../common/rpc.ts';
import { dayMs } from '../../../common/time/durations.ts';
import { askingCompany } from '../../../tests/support/asking-company.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { addColleague } from '../../../tests/support/colleague.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { externalAgentAuth } from '../../org/external/external-agent-auth.ts';
import { colleagueMaySeeFile } from '../../visibility/colleague-files.ts';
import { filesOfTurn } from '../blocks/files-of-turn.ts';
import { photo } from '../samples.test-support.ts';

const place = '48.2N 16.3E';

test('others get a photo without its place by every way, and its sender saves the original', async () => {
  const { services, chat, say, ann, ben } = await testCompany();
  const { chats, files, db, media, paths } = services;
  const upload = () => files.put(photo(place), 'garden.jpg');
  const [own, shared] = [chat([ben]), chat([ben], { people: [ann] })];
  const send = async (conversationId: string) => {
    const { id } = await upload();
    const sent = await callMethod(services, 'messages.send', {
      conversationId,
      body: 'Look',
      attachments: [{ fileId: id }],
    });
    return { id, sent, shown: sent.attachments[0]?.fileId ?? '' };
  };
  const tells = async (id = '') => (await files.read(id)).includes(place);

  const inGroup = await send(shared);
  expect([await tells(inGroup.shown), colleagueMaySeeFile(db, ann, inGroup.id)]).toEqual([false, false]);
  expect(colleagueMaySeeFile(db, ann, inGroup.shown)).toBe(true);
  // Beside its copy, it would stand in the library twice.
  expect(media.library.get(inGroup.id)).toBeUndefined();
  const { path } = await callMethod(services, 'files.save', { id: inGroup.shown });
  expect(readFileSync(path).includes(place)).toBe(true);
  expect(await tells((await send(own)).shown)).toBe(true);

  const todo = await callMethod(services, 'tasks.addLine', {
    text: 'Water it',
    clientId: 'a',
    attachments: [{ fileId: inGroup.id }],
  });
  const room = chats.messages(todo.tasks[0]?.id ?? '');
  const inRoom = [...room, ...todo.tasks].flatMap(
    (one) => ('files' in one ? one.files : 'attachments' in one ? one.attachments : []) ?? [],
  );
  expect(inRoom.length).toBeGreaterThan(0);
  for (const { fileId } of inRoom) expect(await tells(fileId)).toBe(false);

  const inWorkspace = join(paths.workspace, 'garden.jpg');
  writeFileSync(inWorkspace, photo(place));
  for (const chatId of [shared, undefined]) {
    const { attachments } = await filesOfTurn(services, { agentId: ben, runId: '', chatId, isAllowed: true }, [
      inWorkspace,
    ]);
    expect(await tells(attachments[0]?.fileId)).toBe(false);
  }
  const block = `\`\`\`ui\n${JSON.stringify({ type: 'file', path: 'garden.jpg', name: 'garden.jpg' })}\n\`\`\``;
  const line = say(shared, block, { authorId: ben });
  const named = () => /"fileId":"(\w+)"/.exec(chats.message(line.id)?.body ?? '')?.[1];
  await vi.waitFor(() => expect(named()).toBeDefined());
  expect(await tells(named())).toBe(false);

  // With its line, the original goes too.
  const other = await files.put(photo('47.1N 15.4E'), 'lake.jpg');
  const attachments = [{ fileId: other.id }];
  const last = await callMethod(services, 'messages.send', { conversationId: shared, body: 'Lake', attachments });
  const left = async () => {
    services.clock.advance(2 * dayMs);
    files.reconcileOrphans();
    await files.reclaimer.idle();
    return files.get(other.id) !== undefined;
  };
  expect(await left()).toBe(true);
  chats.removeMessage(last.id, humanId);
  expect(await left()).toBe(false);
});

test('an answer and an outside agent give others no place either, and the answer cites what they get', async () => {
  const { services, ask, chatId, ann, ben } = await askingCompany();
  const { chats, files, db } = services;
  const { token } = await callMethod(services, 'chats.connectExternal', { conversationId: chatId, name: 'Scout' });
  const scout = externalAgentAuth(services).authenticate(token, true, false);
  const upload = { type: 'upload', label: 'The meter', todo: true };
  const app = '```app todo\n<p>Meter</p>\n```';
  const answered = async (line: Message, fileId: string, answer: object) => {
    const block = { messageId: line.id, blockIndex: 0 };
    if (line.body.includes(app)) await callMethod(services, 'blocks.file', { ...block, fileId });
    const give = () => callMethod(services, 'blocks.answer', { ...block, answer, clientId: line.id });
    const { taskId } = await give();
    // Sent again, it is the same answer.
    expect(await give()).toEqual({ ok: true, taskId });
    return services.tasks.get(taskId ?? '')?.result;
  };
  const { scope: asAnn } = addColleague(services, { id: ann, name: 'Ann' });
  const finished = async (assigneeId: string, fileId: string, scope?: CallerScope) => {
    const todo = { title: 'Meter', createdBy: ben, assigneeKind: 'human', assigneeId, widget: upload } as const;
    const { id } = services.tasks.create({ ...todo, conversationId: chatId }, { anchor: ask([]) });
    await callMethod(services, 'tasks.finish', { id, answer: { files: [fileId] } }, scope);
    return services.tasks.get(id)?.result;
  };
  const ways: ((fileId: string) => Promise<unknown>)[] = [
    (id) => answered(ask([upload]), id, { files: [id] }),
    (id) => answered(ask([], app), id, { photo: id }),
    (id) => answered(ask([], app), id, { done: true }),
    (id) => finished(humanId, id),
    (id) => finished(ann, id, asAnn),
    (id) =>
      callMethod(services, 'messages.send', { conversationId: chatId, body: '', attachments: [{ fileId: id }] }, scout),
  ];
  for (const [index, way] of ways.entries()) {
    const { id } = await files.put(photo(`${place} ${index}`), 'meter.jpg');
    const stored = JSON.stringify(await way(id));
    const { fileId = '', original } = chats.messages(chatId).at(-1)?.attachments[0] ?? {};
    expect([original, (await files.read(fileId)).includes(place), colleagueMaySeeFile(db, ann, id)]).toEqual([
      id,
      false,
      false,
    ]);
    expect(stored).toContain(fileId);
    if (index < 5) expect(stored).not.toContain(id);
  }
});
