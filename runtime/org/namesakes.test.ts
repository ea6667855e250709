import { utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hourMs } from '../../common/time/durations.ts';
import { callers, callMethod } from '../../tests/support/call-method.ts';
import { toolsOf } from '../../tests/support/call-tool.ts';
import { companyOfNamesakes } from '../../tests/support/namesakes.ts';
import { choosePanePlace } from '../pane/shares/pane-people.ts';
import { fireSchedule } from '../tasks/schedules/fire-schedule.ts';

test('the name of a file leads to the one that the turn has written', async () => {
  const { services, ben, chat } = await companyOfNamesakes();
  const [old, ofMeyer, ofWeber] = ['.', 'Meyer', 'Weber'].map((folder) =>
    join(services.paths.workspace, folder, 'Offer.md'),
  );
  writeFileSync(old!, 'old');
  utimesSync(old!, 1, 1);
  const room = chat([ben]);
  const call = toolsOf(services, ben, { conversationId: room });
  const says = (body: string) => services.chats.postAgentMessage(room, ben, call.turn.runId, { body }).body;
  const ready = 'Offer.md is ready';

  expect(says(ready)).toContain(`<${old}>`);
  await call('files.write', { path: 'Weber/Offer.md', content: 'new' });
  expect(says(ready)).toContain(`<${ofWeber}>`);
  expect(says('[It](Offer.md) is ready')).toContain(`(${ofWeber})`);
  writeFileSync(ofMeyer!, 'new');
  await call('files.read', { path: 'Meyer/Offer.md' });
  expect(says(ready)).toBe(ready);
});

test('a planned line is for whom it named when it was written, and for whoever joins until then', async () => {
  const { services, chat, ben, theo, woken } = await companyOfNamesakes();
  const { agents, chats, clock } = services;
  const vera = agents.create({ name: 'Vera', createdBy: 'human' }).id;
  const room = chat([ben, vera]);
  const spec = { at: clock.now() + hourMs };
  const plan = (body: string) => callMethod(services, 'messages.schedule', { conversationId: room, body, spec });
  const plans = [await plan('@Vera: call the bank'), await plan('@Theo: welcome')];

  agents.update(vera, { name: 'Vera Old' });
  const other = agents.create({ name: 'Vera', createdBy: 'human' }).id;
  chats.setMembers(room, { add: [other, theo] }, 'human');
  await callMethod(services, 'schedules.update', { id: plans[0]!.id, body: '@Vera: call the bank today' });
  for (const { id } of plans) fireSchedule(services, services.scheduler.require(id), clock.now());
  expect(chats.messages(room).flatMap(({ kind, mentions }) => (kind === 'text' ? [mentions] : []))).toEqual([
    [vera],
    [theo],
  ]);
  expect(woken()).toMatchObject({ 'Vera Old': 'message', Theo: 'message' });
  expect(woken()).not.toHaveProperty('Vera');
});

test('of a plan that an older app wrote, people are read from its words', async () => {
  const { services, chat, ben, ann } = await companyOfNamesakes();
  const room = chat([ben]);
  services.chats.setMembers(room, { add: [ann] }, 'human');
  const { id } = await callMethod(services, 'messages.schedule', {
    conversationId: room,
    body: '@Ben and @Ann: lunch',
    spec: { at: services.clock.now() + hourMs },
  });
  const plan = services.scheduler.require(id);
  fireSchedule(services, { ...plan, payload: { ...plan.payload, mentions: [ben] } }, services.clock.now());
  expect(services.chats.messages(room).at(-1)?.mentions).toEqual([ben, ann]);
});

test.each(['tool', 'method'])("an agent replaces the person's skill only after a question: by a %s", async (door) => {
  const { services, ben, chat } = await companyOfNamesakes();
  services.settings.update({ security: { mode: 'trust' } });
  const call = toolsOf(services, ben, { conversationId: chat([ben]) });
  services.skills.save({ name: 'offers', body: 'Add the tax.' });
  const stopping = new AbortController();
  const saved =
    door === 'tool'
      ? call('skills.save', { name: 'offers', changes: [{ old: 'Add', new: 'Leave out' }] })
      : callMethod(services, 'skills.save', { name: 'offers', description: 'How', body: 'None.' }, callers.agent(ben), {
          signal: stopping.signal,
        }).catch(() => {});
  const questions = () => JSON.stringify(services.tasks.repo.list({}));
  await expect.poll(questions).toContain('It replaces yours');
  expect(services.skills.get('offers')?.body).toBe('Add the tax.');
  call.stop();
  stopping.abort();
  await saved;
});

test('what fits two is refused with what tells them apart', async () => {
  const { services, ben, idas, annas, laptops, chat } = await companyOfNamesakes();
  const call = toolsOf(services, ben, { conversationId: chat([ben, ...idas]) });
  const both = (ids: readonly string[]) => new RegExp(ids.map((id) => `\\(${id}\\)`).join('.*'));
  const said = async (name: string, args: object) => (await call(name, { ...args })).text;
  expect(await said('agents.log', { agentId: 'ida' })).toMatch(both(idas));
  expect(await said('tasks.add', { title: 'Water them', for: 'Ida', doneWhen: 'Wet' })).toMatch(both(idas));
  expect(await said('tasks.add', { title: 'Paint them', waiting: 'Ida: waters them first' })).toMatch(both(idas));
  expect(await said('chat.direct', { with: 'Anna' })).toMatch(both(annas));
  expect(() => choosePanePlace(services, 'human', { pc: 'Laptop' })).toThrow(both(laptops.map(({ id }) => id)));
  expect(choosePanePlace(services, 'human', { pc: laptops[1].id }).pc.id).toBe(laptops[1].id);
});

test('whoever shares a tab sees which of two namesakes gets it', async () => {
  const { services } = await companyOfNamesakes();
  const targets = await callMethod(services, 'pane.targets');
  expect(targets.map(({ name }) => name)).toEqual(expect.arrayContaining(['Anna · Taxes', 'Anna · Garden']));
});
