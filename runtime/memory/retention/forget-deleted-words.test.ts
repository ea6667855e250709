import { expect, test, vi } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { minuteMs } from '../../../common/time/durations.ts';
import { useFakeTimers } from '../../../tests/support/fake-timers.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { forgetDeletedWords } from './forget-deleted-words.ts';

test('no word of a deleted or edited text stays in the search index, also when the runtime ended in between', async () => {
  const { services, chat, say, ben } = await testCompany();
  const { db, chats, tasks } = services;
  useFakeTimers();
  const kept = (word: string) =>
    ['messages_fts_data', 'tasks_fts_data'].filter((table) =>
      db
        .all<{ block: Uint8Array }>(`SELECT block FROM ${table}`)
        .some(({ block }) => Buffer.from(block).includes(word)),
    );
  const room = chat([ben]);
  for (let n = 0; n < 300; n++) say(room, `Plan number${n}`, { deliver: false });
  const [edited, deleted] = ['wombat', 'quokka'].map((word) => say(room, `The ${word} knows`, { deliver: false }).id);
  const { id } = tasks.create({ title: 'Feed the numbat', createdBy: humanId, assigneeKind: 'human' });

  const isNoted = () => services.kv.has('search', 'deleted-words');
  const stop = forgetDeletedWords(services);
  // Together with the edit, or a kill right after it would leave the word there.
  db.tx(() => {
    chats.edit(edited!, 'Nobody knows', humanId);
    expect(isNoted()).toBe(true);
  });
  stop();
  forgetDeletedWords(services);
  chats.removeMessage(deleted!, humanId);
  tasks.remove(id, humanId);
  expect(['wombat', 'quokka', 'numbat'].map(kept)).toEqual([
    ['messages_fts_data'],
    ['messages_fts_data'],
    ['tasks_fts_data'],
  ]);
  await vi.advanceTimersByTimeAsync(2 * minuteMs);
  await expect.poll(isNoted).toBe(false);
  expect(['wombat', 'quokka', 'numbat'].map(kept)).toEqual([[], [], []]);
  expect(chats.search('number7').length).toBeGreaterThan(0);
});

test('what a deleted chat took is given back to the disk', async () => {
  const { services, chat, say, ben } = await testCompany();
  const { db, chats } = services;
  const room = chat([ben]);
  for (let n = 0; n < 150; n++) say(room, `${n} `.repeat(30_000), { deliver: false });
  useFakeTimers();
  forgetDeletedWords(services);
  chats.remove(room);
  const pages = () => Number(db.raw.pragma('page_count', { simple: true }));
  const before = pages();
  await vi.advanceTimersByTimeAsync(2 * minuteMs);
  await expect.poll(pages).toBeLessThan(before / 2);
});
