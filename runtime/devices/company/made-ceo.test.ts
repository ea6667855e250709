import { expect, test } from 'vitest';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { isMembersPc } from '../../sync/members/companys-part.ts';
import { rememberSeat } from '../../sync/members/seat.ts';
import { Company } from './liars/company.test-support.ts';
import { endOfLeading } from './no-longer-leads.ts';

test('the PC of a member who became a CEO goes on hearing what the company’s people are called and may do', async () => {
  const company = new Company(tempFolder());
  const [home, anns] = [await company.add('Home'), await company.add('Anns')];
  const ann = await company.join(anns, home, { newName: 'Ann' });
  const { people } = home.services;
  const cleo = people.save({ name: 'Cleo' }).id;
  await company.meetAll();
  rememberSeat(anns.services);
  people.save({ id: ann, role: 'ceo' });
  await company.meetAll();
  people.save({ id: cleo, name: 'Cleo Kim', role: 'ceo' });

  // No version tells her PC of it, for on the company's own PCs the entry follows the person's record.
  const ask = (ours: unknown) => company.call(home, anns.self.id, 'sync.lists', ours);
  await home.services.sync.links.numbers.ask({ id: anns.self.id }, ask);
  expect(anns.services.numbers.userOf(cleo)).toMatchObject({ name: 'Cleo Kim', role: 'ceo' });
  company.stop();
});

test('who is let in at the PC of a member who became a CEO is one of the company’s people, and none of that member’s own', async () => {
  const company = new Company(tempFolder());
  const [home, anns, eves] = [await company.add('Home'), await company.add('Anns'), await company.add('Eves')];
  const ann = await company.join(anns, home, { newName: 'Ann' });
  await company.meetAll();
  rememberSeat(anns.services);
  home.services.people.save({ id: ann, role: 'ceo' });
  await company.meetAll();
  const eve = await company.join(eves, anns, { newName: 'Eve' });
  await company.meetAll();
  expect(home.services.people.get(eve)).toMatchObject({ name: 'Eve', role: 'member', status: 'active' });
  expect(anns.services.people.repo.get(eve)).toBeUndefined();
  company.stop();
});

test('a PC that holds all of the company as a CEO’s leaves it closed when its person is made a member', async () => {
  const company = new Company(tempFolder());
  const [home, anns] = [await company.add('Home'), await company.add('Anns')];
  const ann = home.services.people.save({ name: 'Ann', role: 'ceo' }).id;
  await company.join(anns, home, { person: ann });
  await company.meetAll();
  rememberSeat(anns.services);
  expect(() => endOfLeading(anns.services, anns.island, { id: ann })).toThrow('on a PC of another CEO');
  const end = endOfLeading(home.services, home.island, { id: ann });
  await end(home.services.people.save({ id: ann, role: 'member' }));
  expect(home.services.numbers.deviceByKey(anns.self.key)?.removedAt).toBeDefined();

  // Else the company's agents would go on there as Ann's own, with all its passwords.
  anns.services.people.save({ id: ann, role: 'member' });
  expect(isMembersPc(anns.services.db)).toBe(false);
  company.stop();
});
