import { humanId } from '../../../common/ids.ts';
import type { Person } from '../../../common/records/person.ts';
import type { Services } from '../../services.ts';
import { chatsOfPerson } from '../../storage/people-store.ts';
import { canHaveReports } from '../reporting-lines.ts';
import { seeToOwn, seeToShared } from '../taken-away/what-follows.ts';
import { endPartnersWord } from './end-partners-word.ts';
import { eachFor } from './return-work.ts';

/** How many of each were handed back. */
export type Offboarded = Record<'chats' | 'tasks' | 'reports', number>;

/** Takes a person out of the company's work. Whatever fails is logged, and the rest is still done. */
export function offboardPerson(services: Services, person: Person, at: number): Offboarded {
  const { db, chats, agents, people } = services;
  const personId = person.id;
  const forEach = eachFor(services, personId);

  const left = forEach('leaving a chat', [...chatsOfPerson(db, personId)], (chatId) =>
    chats.setMembers(chatId, { remove: [personId] }, humanId),
  );
  forEach('taking the word of who led', [personId], (id) => endPartnersWord(services, id));
  seeToOwn(services, 'colleague', { personId });
  const { tasks = 0 } = seeToShared(services, 'colleague', { personId });

  const above = person.managerId;
  const managerId = above && above !== personId && canHaveReports(services, above) ? above : undefined;
  const reports = agents.list().filter((agent) => agent.managerId === personId);
  const movedAgents = forEach('moving an agent up', reports, ({ id }) => agents.update(id, { managerId }));
  const movedPeople = forEach('moving a person up', people.repo.reports(personId), (report) =>
    people.repo.save({ ...report, managerId, updatedAt: at }),
  );
  return { chats: left, tasks, reports: movedAgents + movedPeople };
}
