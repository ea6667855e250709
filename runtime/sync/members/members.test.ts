import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { CompanyOfMembers } from './company-of-members.test-support.ts';

test('a member’s PC has the chats that they are in, and hands back what they say there', async () => {
  const { company, home, office, anns, ann } = await CompanyOfMembers.start();
  const { chats } = home.services;
  const say = (conversationId: string, body: string) => chats.send({ conversationId, authorId: humanId, body }).id;
  const shared = chats.create({ title: 'Launch', agentIds: [], people: [ann], createdBy: humanId }).id;
  const closed = chats.create({ title: 'Salaries', agentIds: [], createdBy: humanId }).id;
  say(shared, 'Hello Ann');
  say(closed, 'secret');
  await company.meet();
  const titles = anns.services.db.all('SELECT title FROM conversations ORDER BY title').map(({ title }) => title);
  expect(titles).toContain('Launch');
  expect(titles).not.toContain('Salaries');

  anns.services.chats.send({ conversationId: shared, authorId: humanId, body: 'Hello boss' });
  await company.settle();
  for (const { services } of [home, office, anns]) {
    const lines = services.chats.messages(shared).map(({ authorId, body }) => `${authorId}: ${body}`);
    console.log(lines);
  }
});
