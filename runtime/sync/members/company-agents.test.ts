import { expect, test } from 'vitest';
import { callers, callMethod } from '../../../tests/support/call-method.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { callPlan } from '../../rpc/calls/start-call.ts';

test('on a member’s PC nobody changes an agent of the company, wherever it works', async () => {
  const { services, ben, ida, mara, chat } = await testCompany();
  const room = chat([ben]);
  const { agents, kv, clock } = services;
  kv.set('sync.origin', `agents/${ben}`, 'dev_office', clock.now());
  agents.update(ben, { deviceId: 'dev_office' });
  const before = agents.require(ben);
  const { id: messageId } = services.chats.send({
    conversationId: room,
    authorId: ben,
    body: 'The door code is 4711-X',
  });
  const steps: [method: string, params: object][] = [
    ['agents.update', { id: ben, patch: { name: 'Mine' } }],
    // The line would be without it on this PC alone.
    ['secrets.fromMessage', { messageId, value: '4711-X' }],
    ['chats.update', { id: room, settings: { modelHints: { [ben]: 'gpt' } } }],
  ];
  for (const scope of [callers.window, callers.agent(ida)])
    for (const [method, params] of steps)
      await expect(callMethod(services, method, params, scope), `${method} ${JSON.stringify(scope)}`).rejects.toThrow(
        `${before.name} belongs to the company you work for.`,
      );
  expect(agents.require(ben)).toEqual(before);
  // It works on this PC, where nothing that is changed leads back to the company.
  kv.set('sync.origin', `agents/${mara}`, 'dev_office', clock.now());
  const pause = callMethod(services, 'agents.update', { id: mara, patch: { status: 'paused' } });
  await expect(pause).rejects.toThrow('belongs to the company you work for.');

  const { id } = services.tasks.create({ title: 'Find fonts', createdBy: 'human' });
  for (const [method, params] of [
    ['tasks.create', { title: 'Find fonts', to: ben }],
    ['tasks.give', { id, to: ben }],
  ] as const)
    await expect(callMethod(services, method, params)).rejects.toThrow('Write to it in a chat.');
  expect(await callMethod(services, 'agents.update', { id: ida, patch: { name: 'Mine' } })).toMatchObject({
    name: 'Mine',
  });
});

test('on a member’s PC, the member’s own Manager, not the company’s, gets work that has nobody and leads their calls', async () => {
  const { services, theo } = await testCompany();
  const { agents, kv, clock, tasks } = services;
  const hire = (name: string) => agents.create({ name, template: 'manager', createdBy: 'human' }).id;
  const [companys, own] = [hire('Head'), hire('Mine')];
  for (const { id } of agents.list().filter((agent) => ![theo, own].includes(agent.id))) {
    kv.set('sync.origin', `agents/${id}`, 'dev_office', clock.now());
    agents.update(id, { deviceId: 'dev_office' });
  }
  expect(companys < own).toBe(true);
  const { lead, roles } = callPlan(services, '', { kind: 'system' });
  expect([lead, Object.keys(roles ?? {})]).toEqual([own, [theo, own]]);
  // What is said in a call with the company's is not for the chat of calls with one's own.
  const placeOf = (members: string[]) => callPlan(services, '', { kind: 'pick', members }).conversationId;
  const withHead = services.chats.members(placeOf([companys])).map(({ memberId }) => memberId);
  expect(new Set(withHead)).toEqual(new Set(['human', companys]));
  expect(services.chats.isMember(placeOf([own]), companys)).toBe(false);
  expect(() => placeOf([own, companys])).toThrow('Mine works for you alone');
  const { id: loose } = tasks.create({ title: 'Buy a ring', createdBy: 'human' });
  const { id: theos } = tasks.create({
    title: 'Book a table',
    createdBy: 'human',
    assigneeKind: 'agent',
    assigneeId: theo,
  });
  await callMethod(services, 'tasks.give', { id: loose, to: 'team' });
  agents.archive(theo);
  await expect.poll(() => [loose, theos].map((id) => tasks.require(id).assigneeId)).toEqual([own, own]);
});
