import { expect, test } from 'vitest';
import { idle, teamOfModels } from '../day/team-of-models.ts';
import { openPage } from '../page/browser.ts';
import { uiFences } from '../page/scripted-chat.ts';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { connectScriptedModel } from '../support/scripted-company.ts';
import { sayYes, twoPcs } from './two-pcs.ts';

const poll = { timeout: 30_000 };

/** Its id may have moved as the PC joined. */
async function linesIn(pc: RuntimeProcess, title: string): Promise<string[]> {
  const { id } = (await pc.call('chats.list')).find((chat) => chat.title === title) ?? {};
  if (!id) return [];
  const lines = await pc.call('messages.list', { conversationId: id });
  return lines.map(({ authorId, body }) => `${authorId}: ${body}`);
}

/** Ann leads the company with Dana from now on, and her PC gets all of it. Gives her id there. */
async function lead(home: RuntimeProcess, anns: RuntimeProcess): Promise<string> {
  const { companyId } = (await home.call('remote.state')).self;
  await anns.call('remote.connect', { code: companyId, name: 'Ann' });
  const asked = async () => (await home.call('remote.state')).incoming[0]?.id;
  await expect.poll(asked).toBeDefined();
  await home.call('remote.decide', { id: await asked(), accept: true, newPerson: { name: 'Ann', role: 'ceo' } });
  await sayYes(anns);
  return (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';
}

test('two people who lead a company stay two, each with a PC that holds all of it', async () => {
  const [home, anns] = await twoPcs();
  const { id: plan } = await anns.call('chats.create', { title: 'Plan', agentIds: [] });
  await anns.call('messages.send', { conversationId: plan, body: 'Mine from before' });
  await anns.call('tasks.create', { title: 'Paint the door' });
  const quietHours = { from: '21:00', to: '06:00' };
  await anns.call('settings.update', { day: { workStart: '10:00' }, notifications: { quietHours } });

  const ann = await lead(home, anns);

  // Both pages call their own person "human", and know the other one.
  const namesAt = async (pc: RuntimeProcess) => (await pc.call('people.list')).map(({ id, name }) => `${id}: ${name}`);
  await expect.poll(() => namesAt(anns), poll).toEqual(['owner: Dana', 'human: Ann']);
  expect(await namesAt(home)).toEqual(['human: Dana', `${ann}: Ann`]);
  expect((await home.call('people.list')).map(({ status }) => status)).toEqual(['active', 'active']);
  expect((await home.call('devices.list')).map(({ ownerId }) => ownerId)).toEqual(['human', ann]);
  expect((await anns.call('settings.get')).profile.name).toBe('Ann');

  // So do their hours and notices, which each had before and changes since.
  const hoursAt = async (pc: RuntimeProcess) => {
    const { day, notifications } = await pc.call('settings.get');
    return [day.workStart, day.workEnd, notifications.quietHours?.from];
  };
  await anns.call('settings.update', { day: { workEnd: '16:00' }, profile: { company: 'Both' } });
  await expect.poll(async () => (await home.call('settings.get')).profile.company, poll).toBe('Both');
  await home.call('settings.update', { day: { workStart: '07:00' }, profile: { company: 'Ours' } });
  await expect.poll(async () => (await anns.call('settings.get')).profile.company, poll).toBe('Ours');
  expect([await hoursAt(home), await hoursAt(anns)]).toEqual([
    ['07:00', '20:00', undefined],
    ['10:00', '16:00', '21:00'],
  ]);
  // Each one's PC tells the other's of its own calendar.
  const from = Date.now();
  const inCalendarOf = async (pc: RuntimeProcess, id: string) =>
    (await pc.call('calendar.person', { id, from, to: from + 86_400_000 })).entries.map(({ startAt }) => startAt);
  const [hers, danas] = [from + 3_600_000, from + 7_200_000];
  await anns.call('calendar.add', { text: 'Dentist', startAt: hers, endAt: hers + 60_000, kind: 'event' });
  await home.call('calendar.add', { text: 'Lunch', startAt: danas, endAt: danas + 60_000, kind: 'event' });
  expect([await inCalendarOf(home, ann), await inCalendarOf(anns, 'owner')]).toEqual([[hers], [danas]]);

  // What was hers stays so, everywhere.
  await expect.poll(() => linesIn(home, 'Plan'), poll).toEqual([`${ann}: Mine from before`]);
  expect(await linesIn(anns, 'Plan')).toEqual(['human: Mine from before']);
  const todosAt = async (pc: RuntimeProcess) => (await pc.call('todos.list')).map(({ title }) => title).sort();
  expect([await todosAt(home), await todosAt(anns)]).toEqual([[], ['Paint the door']]);
  await home.call('tasks.create', { title: 'Buy paper', to: ann });
  await anns.call('tasks.create', { title: 'Call the bank', to: 'owner' });
  await expect.poll(() => todosAt(anns), poll).toEqual(['Buy paper', 'Paint the door']);
  await expect.poll(() => todosAt(home), poll).toEqual(['Call the bank']);
});

test('an agent knows which of the two speaks, asks that one, and does what either of them orders', async () => {
  const [home, anns] = await twoPcs({ env: { OSTREL_FAKE_ENGINE: '' } });
  const { model, play, told } = await teamOfModels();
  await connectScriptedModel(home, model, 'messages');
  await lead(home, anns);
  await expect.poll(async () => (await anns.call('agents.list')).map(({ name }) => name), poll).toEqual(['Manager']);
  const [{ id: manager } = { id: '' }] = await home.call('agents.list');
  const chatAt = async (pc: RuntimeProcess) => (await pc.call('chats.direct', { memberId: manager })).id;
  const [danas, hers] = [await chatAt(home), await chatAt(anns)];
  expect(hers).not.toBe(danas);
  const said = async (pc: RuntimeProcess, conversationId: string) =>
    (await pc.call('messages.list', { conversationId })).flatMap(({ kind, authorId, body }) =>
      kind === 'text' ? `${authorId === manager ? 'Manager' : authorId}: ${body.split('\n')[0]}` : [],
    );

  play('Manager', { tool: 'shell.exec', args: { command: 'echo done' } }, `Done, Ann.${idle}`);
  await anns.call('messages.send', { conversationId: hers, body: 'Run the check' });
  await expect.poll(() => said(anns, hers), poll).toEqual(['human: Run the check', 'Manager: Done, Ann.']);
  expect(told()).toContain('Ann (');

  const ask = { type: 'choice', question: 'Which colour?', options: ['Red', 'Blue'], todo: true };
  play('Manager', `One thing.\n\n${uiFences(ask)}${idle}`, `Red it is.${idle}`);
  await anns.call('messages.send', { conversationId: hers, body: 'Paint the door' });
  const todos = async (pc: RuntimeProcess) => (await pc.call('todos.list')).map(({ title }) => title);
  await expect.poll(() => todos(anns), poll).toEqual(['Which colour?']);
  expect(await todos(home)).toEqual([]);

  const pages = [await openPage(anns, { route: `/chat/${hers}` }), await openPage(home, { route: `/chat/${danas}` })];
  for (const [at, page] of pages.entries()) {
    await page.getByText('Manager').first().waitFor();
    if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/partner-${at}.png` });
  }
  await pages[0]?.getByRole('button', { name: 'Red' }).first().click();
  await expect.poll(() => said(anns, hers), poll).toContain('Manager: Red it is.');
  expect(await said(home, danas)).toEqual([]);

  // Dana's own chat with the agent is there for Ann to read.
  play('Manager', `One thing.\n\n${uiFences({ ...ask, todo: undefined })}${idle}`);
  await home.call('messages.send', { conversationId: danas, body: 'Paint the gate' });
  await expect.poll(() => said(anns, danas), poll).toEqual(['owner: Paint the gate', 'Manager: One thing.']);
  const reading = await openPage(anns, { route: `/chat/${danas}` });
  await reading.getByText('This chat is between two others.').waitFor();
  expect(await reading.getByRole('button', { name: 'Red', exact: true }).isDisabled()).toBe(true);
  expect(await reading.locator('.composer').count()).toBe(0);
  if (process.env.SHOTS) await reading.screenshot({ path: `${process.env.SHOTS}/partner-reading.png` });
});
