import { expect, test } from 'vitest';
import { humanId } from '../../../common/ids.ts';
import { CompanyOfMembers, type PlayedPc } from './company-of-members.test-support.ts';
import { tellWhatIsShared } from './tell-what-is-shared.ts';

const toldAt = ({ services }: PlayedPc) =>
  services.tasks.list({}).flatMap(({ title, notes }) => (title.startsWith('See what') ? notes : []));

test('the owner of a company from before reads once what colleagues get, however its PCs are updated', async () => {
  const { company, home, office, ann } = await CompanyOfMembers.start();
  home.services.people.joinedWith(ann, { id: 'Ann’s PC', name: 'Ann’s PC' });
  await company.meet();
  tellWhatIsShared(home.services);
  expect(toldAt(home), 'let in by this version, whose page said it').toEqual([]);
  for (const { services } of [home, office])
    services.db.run("UPDATE people SET scopes = json_remove(scopes, '$.plans') WHERE id = ?", [ann]);
  await company.meet();

  // Both are updated while they do not reach each other.
  office.loseAll();
  for (const pc of [home, home, office]) {
    company.clock.advance(1000);
    tellWhatIsShared(pc.services);
    expect(toldAt(pc)).toEqual([expect.stringContaining('- Ann gets your busy times')]);
  }
  const [task] = home.services.tasks.list({ search: 'See what' });
  home.services.tasks.remove(task?.id ?? '', humanId);
  await company.meet();
  for (const pc of [home, office]) {
    tellWhatIsShared(pc.services);
    expect(toldAt(pc)).toEqual([]);
  }
});
