import { expect, test } from 'vitest';
import { dayMs, hourMs } from '../../common/time/durations.ts';
import { colleagueToken } from '../support/colleague.ts';
import { RpcClient } from '../support/rpc-client.ts';
import { talk } from '../turns/talk.ts';

test('a colleague learns when the owner is busy, and never with what', async () => {
  const { runtime, page, say, lines, newChat, chatId } = await talk();
  const { id: annId } = await page.call('people.save', { name: 'Ann' });
  const ann = await RpcClient.connect(runtime.port, { token: colleagueToken(runtime, annId) });
  await ann.subscribe('chats', 'tasks', 'system');

  const startAt = Math.ceil(Date.now() / hourMs) * hourMs + dayMs;
  await page.call('calendar.add', { text: 'Surgery', startAt, kind: 'event' });
  const { event } = await page.call('calendar.add', { text: 'Divorce papers', startAt: startAt + 2 * hourMs });
  await page.call('tasks.update', { id: event.id, patch: { private: true } });

  const question = '[[tool:calendar.list {"to":"+3d"}]]';
  await say(question);
  const said = async (chat: string) =>
    JSON.stringify((await lines(chat)).filter(({ authorKind }) => authorKind === 'agent'));
  await expect.poll(() => said(chatId)).toMatch(/Surgery.*Divorce papers/s);

  const shared = await newChat('With Ann');
  await page.call('chats.members', { id: shared, add: [annId] });
  await page.call('messages.send', { conversationId: shared, body: question });
  await expect.poll(() => said(shared)).toContain('Busy times');
  expect(await said(shared)).not.toMatch(/Surgery|Divorce/);

  await expect(ann.call('calendar.list', { from: startAt, to: startAt + dayMs })).rejects.toThrow('not allowed');
  await expect(ann.call('calendar.person', { id: 'owner', from: startAt, to: startAt + 1 })).rejects.toThrow(
    'not allowed',
  );
  expect(JSON.stringify(ann.events)).not.toMatch(/Surgery|Divorce/);
  ann.close();
});
