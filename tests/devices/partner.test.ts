import { expect, test } from 'vitest';
import type { RuntimeProcess } from '../support/runtime-process.ts';
import { sayYes, twoPcs } from './two-pcs.ts';

const poll = { timeout: 30_000 };

/** Its id may have moved as the PC joined. */
async function linesIn(pc: RuntimeProcess, title: string): Promise<string[]> {
  const { id } = (await pc.call('chats.list')).find((chat) => chat.title === title) ?? {};
  if (!id) return [];
  const lines = await pc.call('messages.list', { conversationId: id });
  return lines.map(({ authorId, body }) => `${authorId}: ${body}`);
}

test('two people who lead a company stay two, each with a PC that holds all of it', async () => {
  const [home, anns] = await twoPcs();
  const { id: plan } = await anns.call('chats.create', { title: 'Plan', agentIds: [] });
  await anns.call('messages.send', { conversationId: plan, body: 'Mine from before' });
  await anns.call('tasks.create', { title: 'Paint the door' });

  const { companyId } = (await home.call('remote.state')).self;
  await anns.call('remote.connect', { code: companyId, name: 'Ann' });
  const asked = async () => (await home.call('remote.state')).incoming[0]?.id;
  await expect.poll(asked).toBeDefined();
  await home.call('remote.decide', { id: await asked(), accept: true, newPerson: { name: 'Ann', role: 'ceo' } });
  await sayYes(anns);
  const ann = (await home.call('people.list')).find(({ name }) => name === 'Ann')?.id ?? '';

  // Both pages call their own person "human", and know the other one.
  const namesAt = async (pc: RuntimeProcess) => (await pc.call('people.list')).map(({ id, name }) => `${id}: ${name}`);
  await expect.poll(() => namesAt(anns), poll).toEqual(['owner: Dana', 'human: Ann']);
  expect(await namesAt(home)).toEqual(['human: Dana', `${ann}: Ann`]);
  expect((await anns.call('settings.get')).profile.name).toBe('Ann');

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
