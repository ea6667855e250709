import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ChatSummary } from '../common/records/conversation.ts';
import { databaseFile } from '../runtime/storage/data-paths.ts';
import { Database } from '../runtime/storage/database.ts';
import { launchRuntime } from './support/runtime.ts';

test('a line outlasts a crash before its delivery: it is delivered at the next start, and not stored twice', async () => {
  const runtime = await launchRuntime();
  const [manager] = await runtime.call('agents.list');
  await runtime.call('agents.update', { id: manager!.id, patch: { status: 'paused' } });
  const [chat] = await runtime.call('chats.list');
  const page = await runtime.connect();
  await page.subscribe('chats', `chat:${chat!.id}`);

  const params = { conversationId: chat!.id, body: 'Bitte die Übersicht prüfen', clientId: 'typed-1' };
  const [line, twice] = await Promise.all([page.call('messages.send', params), runtime.call('messages.send', params)]);
  expect(twice).toEqual(line);
  await expect.poll(() => page.heard<ChatSummary>('conversation.upserted').at(-1)?.last).toEqual(line);
  expect(page.heard('message.created')).toEqual([line]);

  await runtime.stop('SIGKILL');
  const db = new Database(databaseFile(runtime));
  expect(db.run('DELETE FROM wakes WHERE conversation_id = ?', [chat!.id]).changes).toBe(1);
  db.close();

  const again = await launchRuntime({ data: runtime.data });
  const log = () => readFileSync(join(again.data, 'logs', 'runtime.log'), 'utf8');
  await expect.poll(log).toContain('"redelivered unanswered messages","data":{"messages":1}');
  expect(await again.call('messages.send', params)).toEqual(line);
  expect(await again.call('chats.search', { text: 'uebersicht pruefen' })).toMatchObject([{ message: line }]);
});
