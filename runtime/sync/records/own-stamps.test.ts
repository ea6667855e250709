import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { CompanyOfMembers } from '../members/company-of-members.test-support.ts';

test('a PC that has deleted a chat does not take its data for older when others still have the lines', async () => {
  const { company, home, office } = await CompanyOfMembers.start();
  const { chats, numbers } = home.services;
  const plans = chats.create({ title: 'Plans', agentIds: [], createdBy: humanId }).id;
  const say = (body: string) => chats.send({ conversationId: plans, authorId: humanId, body, deliver: false });
  for (let n = 0; n < 25; n++) say(`Line ${n}`);
  await company.meet(home, office);
  home.cut(office);
  chats.remove(plans);
  await company.meet(home, office);
  expect(numbers.counter()).toBeLessThan(1000);
  expect(office.services.chats.get(plans)).toBeUndefined();
});
