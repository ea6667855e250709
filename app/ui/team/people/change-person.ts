import type { DeviceView } from '../../../../common/records/device.ts';
import type { Person } from '../../../../common/records/person.ts';
import { confirmDialog } from '../../controls/layers/ask.ts';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { peopleList } from '../../data/organisation.ts';
import { removeFromList, upsertInList } from '../../data/record-lists.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { askRemoval } from '../../settings/devices/list/ask-removal.ts';
import { leavePageOf } from '../team-selection.ts';

export function putPerson(person: Person): Person {
  upsertInList(peopleList, person);
  return person;
}

const unknownText =
  ' The list of devices could not be read: look under Settings › Devices afterwards for any that theirs had let in.';

export async function revokePerson({ id, name, devices: own = [] }: Person): Promise<void> {
  const known = canCall('devices.list') ? await rpc.call('devices.list').catch(() => undefined) : [];
  const devices = known ?? [];
  const isTheirs = (device: DeviceView) =>
    (device.kind === 'pc' && device.ownerId === id) || own.some((one) => one.id === device.id);
  const removal = {
    title: `Remove ${name}'s access?`,
    body: `Their devices are signed out at once, they leave their chats and their open work goes back to whoever gave it. Their messages stay.${known ? '' : unknownText}`,
    confirmLabel: 'Remove access',
    through: `${name}'s devices`,
  };
  const others = devices.filter((device) => !isTheirs(device));
  await askRemoval(removal, devices.filter(isTheirs), others, ({ also }) =>
    runOrNotify(() => rpc.call('people.revoke', { id, also }).then(putPerson), 'Could not remove the access'),
  );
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
