import { systemId } from '../../../common/ids.ts';
import { origins } from '../../../common/origin.ts';
import type { Person } from '../../../common/records/person.ts';
import { listText } from '../../../common/text/present-texts.ts';
import type { Services } from '../../services.ts';

/** The PC of a member who is made a CEO stays a member's until it joins anew, and only its person can do that. */
export function askToJoinAsCeo(
  { pcs, tasks }: Pick<Services, 'pcs' | 'tasks'>,
  { id: assigneeId }: Pick<Person, 'id'>,
): void {
  const members = pcs.of(assigneeId).filter((pc) => pcs.memberAt(pc) !== undefined);
  if (members.length === 0) return;
  const names = listText(members.map(({ id }) => pcs.nameOf(id) ?? 'your PC'));
  tasks.create({
    title: 'You lead the company now: get all of it on your PC',
    notes: `${names} still has only what was shared with you. Choose “Add a company” in the menu at your picture there, and let the new one join with the Company ID, in its Settings › Devices.`,
    assigneeKind: 'human',
    assigneeId,
    createdBy: systemId,
    origin: origins.system,
  });
}
