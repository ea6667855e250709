import { expect, test } from 'vitest';
import { anAccount } from '../../models/accounts/account.test-support.ts';
import { CompanyOfMembers } from './company-of-members.test-support.ts';

test('what the owner ticked for a newcomer stands, though another of the PCs has met them first', async () => {
  const { company, home, office } = await CompanyOfMembers.start();
  await company.meet();
  office.loseAll();
  const { people, numbers } = home.services;
  const { id } = people.save({ name: 'Cara', title: 'Sales' });
  people.joinedWith(id, { id: 'caras', name: 'Cara’s PC' }, true);
  const listed = numbers.userOf(id);
  company.clock.advance(5000);
  if (listed) office.services.people.adopt({ ...listed, name: 'Cara' });
  await company.meet();
  for (const { services } of [home, office])
    expect(services.people.get(id)).toMatchObject({ title: 'Sales', scopes: { plans: true } });
});

test('a colleague’s PC has the plans while they are ticked, whatever older PCs gave or say', async () => {
  const { company, home, office, anns, ann } = await CompanyOfMembers.start();
  home.services.accounts.save(anAccount({ id: 'plan', provider: 'claude', auth: 'cli' }));
  const tick = (plans: boolean) => {
    home.services.people.save({ id: ann, scopes: { ...home.services.people.require(ann).scopes, plans } });
    return company.settle();
  };
  const hasPlan = () => anns.services.accounts.get('plan') !== undefined;
  await company.meet();
  expect(hasPlan()).toBe(false);
  await tick(true);
  expect(hasPlan()).toBe(true);

  // Before 0.3.55 nobody noted what was given.
  for (const { services } of [home, office])
    for (const { key } of services.kv.list('sync.given'))
      if (key.includes('/accounts/')) services.kv.delete('sync.given', key);
  for (const plans of [false, true, false]) {
    await tick(plans);
    expect(hasPlan()).toBe(plans);
  }

  // Such a version writes the person without the tick.
  office.services.db.run("UPDATE people SET title = 'Lead', scopes = json_remove(scopes, '$.plans') WHERE id = ?", [
    ann,
  ]);
  await company.settle();
  for (const { services } of [home, office])
    expect(services.people.get(ann)).toMatchObject({ title: 'Lead', scopes: { plans: false } });
  expect(hasPlan()).toBe(false);

  // Hers says that she has it.
  anns.services.db.run("UPDATE people SET scopes = json_set(scopes, '$.plans', json('true'))");
  await company.settle();
  expect(home.services.people.get(ann)?.scopes.plans).toBe(false);
});
