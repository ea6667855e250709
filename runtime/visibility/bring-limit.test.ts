import { expect, test } from 'vitest';
import type { Method } from '../../common/methods/methods.ts';
import { dayMs, hourMs } from '../../common/time/durations.ts';
import { callMethod } from '../../tests/support/call-method.ts';
import { addColleague } from '../../tests/support/colleague.ts';
import { danasCompany } from '../../tests/support/test-company.ts';
import { addLinkedPc } from '../calendar/linked-pc.test-support.ts';
import { answerCalendarAsk } from '../calendar/peers/answer-calendar-ask.ts';
import { countBrought } from '../sync/members/piles.ts';
import { type Brought, makeRoom } from './bring-limit.ts';

test('a colleague who has brought more than anybody does in a day is told so, and goes on later', async () => {
  const { services, mara, now } = await danasCompany();
  const { id, scope } = addColleague(services, { name: 'Pia' });
  addLinkedPc(services.db, 'dev_pia00001', { personId: id });
  const { id: conversationId } = services.chats.create({ agentIds: [mara], people: [id], createdBy: 'human' });
  const call = (method: Method, params: object) => () => callMethod(services, method, params, scope);
  const brings: Record<Exclude<Brought, 'devices' | 'notices'>, (time: number) => Promise<unknown>> = {
    conversations: call('chats.create', { agentIds: [mara] }),
    messages: call('messages.send', { conversationId, body: 'Hello' }),
    changes: call('chats.members', { id: conversationId, remove: [mara] }),
    tasks: call('tasks.create', { title: 'Buy', to: 'me' }),
    files: call('files.uploadChunk', { uploadId: 'upload-1', index: 0, dataBase64: 'AAAA', final: true, name: 'a' }),
    megabytes: call('files.uploadChunk', { uploadId: 'upload-1', index: 1, dataBase64: 'AAAA', name: 'a' }),
    calendars: call('calendar.addIcs', { url: 'http://127.0.0.1:9/a.ics' }),
    appointments: (startAt) =>
      answerCalendarAsk(services, { op: 'add', title: 'Buy', startAt, endAt: startAt + hourMs }, 'dev_pia00001'),
  };
  for (const [kind, bring] of Object.entries(brings)) {
    makeRoom(services, id, kind as Brought, -20_000);
    await expect(bring(now + hourMs), kind).rejects.toThrow('more than the company takes from one person in a day');
  }
  makeRoom(services, id, 'conversations', 19_940);
  await expect(brings.conversations(now)).rejects.toThrow('Try again later');
  services.clock.advance(hourMs);
  expect(await brings.conversations(now)).toHaveProperty('id');
});

test('what a colleague brought to another PC of the company counts here, too', async () => {
  const { services } = await danasCompany();
  const { id, scope } = addColleague(services, { name: 'Pia' });
  const create = () => callMethod(services, 'tasks.create', { title: 'Buy', to: 'me' }, scope);
  makeRoom(services, id, 'tasks', -198);
  await create();
  const now = services.clock.now();
  countBrought(services, 'tasks', { created_by: id }, now);
  await expect(create()).rejects.toThrow('more than the company takes from one person in a day');

  // The owner took in a pile there, and this PC was off for weeks.
  for (let i = 0; i < 500; i++) countBrought(services, 'tasks', { created_by: id }, now);
  services.clock.advance(dayMs);
  for (let i = 0; i < 500; i++) countBrought(services, 'tasks', { created_by: id }, now);
  expect(await create()).toHaveProperty('id');
});
