import { expect, test } from 'vitest';
import { humanId, systemId } from '../../../common/ids.ts';
import { hourMs } from '../../../common/time/durations.ts';
import type { Services } from '../../services.ts';
import { writeChatNotes } from '../../storage/chats/chat-notes.ts';
import { twoPcs } from '../kinds/two-pcs.test-support.ts';
import { noteWholeRestore } from './whole-restore.ts';

/** What home has is the backup, which is put back after the laptop has changed things. */
async function setUp() {
  const pcs = await twoPcs();
  const { home, laptop, meet } = pcs;
  const chat = home.chats.create({ title: 'Trip', agentIds: [], createdBy: humanId }).id;
  const say = (authorId: string, body: string) =>
    home.chats.send({ conversationId: chat, authorId, body, deliver: false }).id;
  const lines = [say(humanId, 'one'), say(systemId, 'two'), say(humanId, 'three')];
  await meet();
  const putBack = async () => {
    for (const { clock } of [home, laptop]) clock.advance(5000);
    noteWholeRestore(home.db, home.clock.now(), home.db);
    for (const { clock } of [home, laptop]) clock.advance(1000);
    home.sync.records.attach()();
    await home.sync.records.stamped();
  };
  return { ...pcs, chat, lines, putBack };
}

const found = ({ chats }: Services, chat: string) => ({
  title: chats.get(chat)?.title,
  lines: chats.get(chat) && chats.messages(chat).flatMap(({ kind, body }) => (kind === 'text' ? body : [])),
  unread: chats.summaryIfAny(chat)?.unread,
});

test('a chat that another PC removed before the restore is back on both', async () => {
  const { home, laptop, meet, chat, putBack } = await setUp();
  laptop.chats.remove(chat);
  await putBack();
  expect(await meet()).toEqual([]);
  for (const pc of [home, laptop])
    expect(found(pc, chat)).toEqual({ title: 'Trip', lines: ['one', 'two', 'three'], unread: 0 });
});

test('what was removed returns and what was renamed is as before, but what was said and done since stays', async () => {
  const { home, laptop, meet, chat, lines, putBack } = await setUp();
  const add = (title: string) => home.tasks.create({ title, assigneeKind: 'human', createdBy: humanId }).id;
  const [pack, pay, book] = [add('Pack'), add('Pay'), add('Book')];
  await meet();
  laptop.clock.advance(1000);
  laptop.chats.removeMessage(lines[0]!, humanId);
  laptop.chats.edit(lines[2]!, 'three, finished', humanId);
  laptop.chats.update(chat, { title: 'Renamed' }, humanId);
  laptop.tasks.remove(pack, humanId);
  laptop.tasks.update(pay, { title: 'Paid' }, humanId);
  laptop.tasks.finish(pay, { status: 'done', summary: 'Paid' }, humanId);
  await putBack();
  laptop.clock.advance(1000);
  laptop.tasks.update(book, { title: 'Booked later' }, humanId);
  expect(await meet()).toEqual([]);
  for (const pc of [home, laptop]) {
    expect(found(pc, chat)).toMatchObject({ title: 'Trip', unread: 0 });
    expect(found(pc, chat).lines?.sort()).toEqual(['one', 'three, finished', 'two']);
    expect([pack, pay, book].map((id) => [pc.tasks.get(id)?.title, pc.tasks.get(id)?.status])).toEqual([
      ['Pack', 'open'],
      ['Pay', 'done'],
      ['Booked later', 'open'],
    ]);
  }
});

test('the backup stands over what was changed while a clock was ahead', async () => {
  const { home, laptop, meet, chat, putBack } = await setUp();
  laptop.clock.advance(hourMs);
  writeChatNotes(laptop, chat, 'By plane', humanId);
  await meet();
  home.db.run("UPDATE chat_notes SET text = 'By train', lines = '{}'");
  await putBack();
  await meet();
  expect([home, laptop].map(({ db }) => db.get('SELECT text FROM chat_notes')?.text)).toEqual(['By train', 'By train']);
});

test('a chat that is back takes new lines, though the last one in it had been deleted', async () => {
  const { home, laptop, meet, chat, putBack } = await setUp();
  const say = (body: string) => home.chats.send({ conversationId: chat, authorId: humanId, body, deliver: false }).id;
  const last = say('four');
  await meet();
  home.chats.removeMessage(last, humanId);
  await meet();
  laptop.chats.remove(chat);
  await putBack();
  await meet();
  say('five');
  expect(await meet()).toEqual([]);
  expect(found(laptop, chat).lines?.sort()).toEqual(['five', 'one', 'three', 'two']);
});
