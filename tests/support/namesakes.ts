import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { humanId } from '../../common/ids.ts';
import { personFromRow } from '../../common/records/person.ts';
import { AgentStore } from '../../runtime/org/agents/agent-store.ts';
import { PeopleStore } from '../../runtime/storage/people-store.ts';
import { testDevice } from './numbered-pc.ts';
import { testCompany } from './test-company.ts';
import type { StandIns } from './test-services.ts';

/**
 * The test company, in which everything exists twice under one name: the colleagues Anna, the agents Ida, the chats "Holiday",
 * "Offer.pdf" for two customers, and the PCs called "laptop". Those that the app itself names apart came from elsewhere.
 */
export async function companyOfNamesakes(standIns: StandIns = {}) {
  const company = await testCompany(standIns);
  const { services, mara, ben, ida, theo } = company;
  const { agents, pcs, paths } = services;

  const people = new PeopleStore(services.db);
  const annas = ['per_anna0001', 'per_anna0002'] as const;
  for (const [index, id] of annas.entries()) {
    const about = { id, name: 'Anna', title: ['Taxes', 'Garden'][index] };
    people.save(
      personFromRow({ ...about, status: 'active', scopes: '{"spaces":"allButPrivate"}', created_at: 1, updated_at: 1 }),
    );
  }

  const otherIda = agents.create({ name: 'Ida 2', role: 'Gardener', managerId: mara, createdBy: humanId }).id;
  new AgentStore(services.db).save({ ...agents.require(otherIda), name: 'Ida' });

  const holidays = [ben, theo].map((agentId) => company.chat([agentId], { title: 'Holiday' }));

  const offers = ['Meyer', 'Weber'].map((customer) => {
    mkdirSync(join(paths.workspace, customer), { recursive: true });
    const path = join(paths.workspace, customer, 'Offer.pdf');
    writeFileSync(path, `%PDF-1.4 for ${customer}`);
    return path;
  });

  const laptops = ['a-laptop', 'b-laptop'].map((id) =>
    pcs.store.upsert(testDevice(id, { name: 'laptop', status: 'online', pairedAt: 1 })),
  );

  return {
    ...company,
    annas,
    idas: [ida, otherIda] as const,
    holidays: holidays as [string, string],
    offers: offers as [string, string],
    laptops: laptops as [(typeof laptops)[number], (typeof laptops)[number]],
  };
}
