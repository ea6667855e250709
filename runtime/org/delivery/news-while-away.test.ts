import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import type { FakeHost } from '../../../fakes/fake-host.ts';
import { CompanyOfMembers } from '../../sync/members/company-of-members.test-support.ts';
import { quickTask } from '../../tasks/quick-add/quick-task.ts';
import { tellOfNewsWhileAway } from './news-while-away.ts';

test('a colleague whose PC was off hears once of all that came meanwhile, and of nothing that they have read or were told', async () => {
  const { company, home, anns, ann } = await CompanyOfMembers.start();
  tellOfNewsWhileAway(anns.services, anns.timers);
  const { chats, tasks } = home.services;
  const chat = (title: string) => chats.create({ title, agentIds: [], people: [ann], createdBy: humanId }).id;
  const say = (conversationId: string, body: string) => chats.send({ conversationId, authorId: humanId, body });
  const rung = () => (anns.services.host as FakeHost).notices.splice(0).map(({ title, body }) => `${title}: ${body}`);
  anns.services.settings.update({ notifications: { pushFor: ['reply'] } });
  const [launch, lunch] = [chat('Launch'), chat('Lunch')];
  say(launch, 'What a new PC gets is history');
  await company.meet(home, anns);
  await company.settle(3000);
  expect(rung()).toEqual([]);

  const away = async (whileAway: () => unknown) => {
    home.cut(anns);
    whileAway();
    await company.meet(home, anns);
    await company.settle(3000);
    return rung();
  };
  expect(await away(() => say(launch, 'Are you there?'))).toEqual(['Launch · CEO: Are you there?']);
  const all = await away(() => {
    for (const body of ['One', 'Two']) say(launch, body);
    say(lunch, 'Soup');
    tasks.create({ title: 'Buy paper', createdBy: humanId, assigneeKind: 'human', assigneeId: ann });
  });
  expect(all).toEqual(['3 new messages and 1 new to-do: Buy paper, Launch · CEO, Lunch · CEO']);
  expect(await away(() => quickTask(home.services, { text: 'Order toner', to: ann }, humanId))).toEqual([
    'Order toner: ',
  ]);
  expect(await away(() => {})).toEqual([]);
});
