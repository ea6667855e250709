import { systemId } from '../../../common/ids.ts';
import { origins } from '../../../common/origin.ts';
import type { Person } from '../../../common/records/person.ts';
import { listText } from '../../../common/text/present-texts.ts';
import type { Services } from '../../services.ts';

/** The PC of a member who is made a CEO stays a member's until it joins anew, and only its person can do that. */
export function askToJoinAsCeo(
  { clock, pcs, tasks }: Pick<Services, 'clock' | 'pcs' | 'tasks'>,
  { id: assigneeId }: Pick<Person, 'id'>,
): void {
  const members = pcs.of(assigneeId).filter((pc) => pcs.memberAt(pc) !== undefined);
  if (members.length === 0) return;
  const names = listText(members.map(({ id }) => pcs.nameOf(id) ?? 'your PC'));
  const todo = {
    title: 'You lead the company now: get all of it on your PC',
    notes: `${names} still has only what was shared with you. Choose “Add a company” in the menu at your picture there, and let the new one join with the Company ID, in its Settings › Devices.`,
    assigneeKind: 'human',
    assigneeId,
    createdBy: systemId,
    origin: origins.system,
  } as const;
  tasks.create(todo, { clientId: `${askedOf(assigneeId)}${clock.now()}` });
}

/** Who no longer leads has nothing to join as. */
export function askNoLonger({ tasks }: Pick<Services, 'tasks'>, personId: string): void {
  for (const { id } of tasks.repo.openAbout(askedOf(personId), systemId))
    tasks.finish(id, { status: 'dropped', summary: 'You no longer lead the company.' }, systemId);
}

const askedOf = (personId: string) => `leads:${personId}:`;
