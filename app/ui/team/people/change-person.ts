import type { Person } from '../../../../common/records/person.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { peopleList } from '../../data/organisation.ts';
import { removeFromList, upsertInList } from '../../data/record-lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { leavePageOf } from '../team-selection.ts';

export function putPerson(person: Person): Person {
  upsertInList(peopleList, person);
  return person;
}

export async function revokePerson({ id, name }: Person): Promise<void> {
  const sure = await confirmDialog({
    title: `Remove ${name}'s access?`,
    body: 'Their devices are signed out at once, they leave their chats and their open work goes back to the team. Their messages stay.',
    confirmLabel: 'Remove access',
    danger: true,
  });
  if (sure) await runOrNotify(() => rpc.call('people.revoke', { id }).then(putPerson), 'Could not remove the access');
}

export async function removePerson({ id, name }: Person): Promise<void> {
  const sure = await confirmDialog({
    title: `Remove ${name}?`,
    body: 'No device of theirs ever joined: they leave the team. Anyone who reported to them moves up.',
    confirmLabel: 'Remove',
    danger: true,
  });
  if (!sure) return;
  await runOrNotify(async () => {
    await rpc.call('people.remove', { id });
    removeFromList(peopleList, id);
    leavePageOf(id);
  }, 'Could not remove');
}
