import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { JsonObject } from '../../../common/json.ts';
import { lastMoved } from '../../../common/tasks/task-state.ts';
import { callMethod } from '../../../tests/support/call-method.ts';
import { CompanyOfMembers } from './company-of-members.test-support.ts';

test('an older PC of the company hears of a tick in words that it knows', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  const { tasks } = home.services;
  const mara = home.services.agents.create({ name: 'Mara', createdBy: humanId }).id;
  const chatId = home.services.chats.create({
    title: 'Launch',
    agentIds: [mara],
    people: [ann],
    createdBy: humanId,
  }).id;
  const made = { conversationId: chatId, assigneeKind: 'agent', assigneeId: mara, createdBy: ann } as const;
  const { id } = tasks.create({ ...made, title: 'Pack', plan: ['Tent', 'Socks'] });
  await company.meet();
  const { pcs } = anns.services;
  for (const pc of pcs.ofCompany()) pcs.store.upsert({ ...pc, caps: { ...pc.caps, version: '0.3.56' } });
  const heard: JsonObject[] = [];
  company.onSaid = ({ from, method, what }) => {
    if (from === anns && method.startsWith('tasks.')) heard.push(what as JsonObject);
  };
  const ask = async (method: string, params: object) => {
    const asked = callMethod(anns.services, method, params);
    asked.catch(() => {});
    await company.settle();
    return asked;
  };
  await ask('tasks.update', { id, patch: { tick: { id: 'p2', text: 'Socks', done: true } } });
  expect(tasks.require(id).ledger.plan).toEqual(['Tent', '✓ Socks']);
  const movedAt = lastMoved(anns.services.tasks.require(id));
  const drop = { id, status: 'dropped' };
  await expect(ask('tasks.finish', { ...drop, movedAt: movedAt - 1 })).rejects.toThrow('was changed meanwhile');
  await ask('tasks.finish', { ...drop, movedAt });
  expect(tasks.require(id).status).toBe('dropped');
  expect(heard).toEqual([{ id, patch: { plan: ['Tent', '✓ Socks'] } }, drop]);
});
