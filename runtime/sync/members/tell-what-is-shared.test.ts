import { expect, test } from 'vitest';
import { testDevice } from '../../../tests/support/numbered-pc.ts';
import { testCompany } from '../../../tests/support/test-company.ts';
import { tellWhatIsShared } from './tell-what-is-shared.ts';

test('the owner of a company from before reads once what its colleagues’ PCs have', async () => {
  const { services, ann } = await testCompany();
  const { db, numbers, pcs, people, tasks } = services;
  people.joinedWith(ann, { id: 'Ann’s PC', name: 'Ann’s PC' });
  pcs.store.upsert(testDevice('Ann’s PC', { user: numbers.userOf(ann)?.n, personId: ann }));
  const told = () => tasks.list({}).filter(({ title }) => title.startsWith('See what'));
  tellWhatIsShared(services);
  expect(told(), 'let in by this version, whose page said it').toEqual([]);
  db.run("UPDATE people SET scopes = json_remove(scopes, '$.plans') WHERE id = ?", [ann]);
  tellWhatIsShared(services);
  tellWhatIsShared(services);
  expect(told().map(({ notes }) => notes)).toEqual([
    expect.stringContaining('The PC of Ann gets the chats they are in'),
  ]);
});
