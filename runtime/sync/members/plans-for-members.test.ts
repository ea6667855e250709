import { expect, test } from 'vitest';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { openDirectChat } from '../../org/chats/direct/open-direct-chat.ts';
import { tellOfMissedPlans } from './plans-for-members.ts';

test('whose agent works on a member’s PC without a plan of the company is told so once, and again after one was shared', async () => {
  const { services, ben, ida } = await testCompany();
  const { pcs, agents, accounts, host, people, chats } = services;
  const ann = people.save({ name: 'Ann' }).id;
  pcs.store.upsert(testDevice('Laptop', { user: 1 }));
  pcs.store.upsert(testDevice('Ann’s PC', { personId: ann }));
  Object.assign(accounts, { demo: false });
  tellOfMissedPlans(services);
  const told = () => host.notices.map(({ title }) => title);
  agents.update(ben, { deviceId: 'Laptop' });
  expect(told()).toEqual([]);

  const { name } = agents.update(ben, { deviceId: 'Ann’s PC' });
  agents.update(ida, { deviceId: 'Ann’s PC' });
  expect(told()).toEqual([`${name} has no model on Ann’s PC`]);
  const lines = chats.messages(openDirectChat(services, 'human', ben));
  expect(lines.map(({ body }) => body)).toEqual([expect.stringContaining('sign in with one under Settings › Models')]);

  const plan = anAccount({ id: 'plan', provider: 'claude', auth: 'cli' });
  accounts.save(plan);
  // She was not given it.
  expect(told()).toHaveLength(1);
  people.save({ id: ann, scopes: { ...people.require(ann).scopes, plans: true } });
  accounts.save({ ...plan, thisPcOnly: true });
  await expect.poll(told).toHaveLength(2);
});
