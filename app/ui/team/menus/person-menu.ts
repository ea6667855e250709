import { humanId } from '../../../../common/ids.ts';
import type { Person } from '../../../../common/records/person.ts';
import { hasJoined } from '../../../../common/records/person.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { messageAgent } from '../../conversation/new-chat/create-chat.ts';
import { mayMessage } from '../../conversation/new-chat/may-message.ts';
import { mayCall, offer, type RecordMenu } from '../../data/may-change.ts';
import type { Owned } from '../../data/owned.ts';
import { canCall } from '../../foundation/link/session.ts';
import { personDialog } from '../../foundation/page-signals.ts';
import { removePerson, revokePerson } from '../people/change-person.ts';

const owned = ({ fromEmployer }: Person): Owned => ({ ofCompany: fromEmployer });

export function mayEditPerson(person: Person): boolean {
  return mayCall(owned(person), 'people.save');
}

export function personMenu(person: Person): RecordMenu {
  const { id, status, owner } = person;
  const record = owned(person);
  const joined = hasJoined(person);
  const reachable = id !== humanId && status === 'active' && canCall('chats.direct') && mayMessage(id);
  return [
    sectionOf([reachable && offer(record, 'reads', { label: 'Message', onSelect: () => messageAgent(id) })]),
    sectionOf([
      offer(record, 'people.save', { label: 'Edit', onSelect: () => (personDialog.value = { kind: 'edit', id }) }),
      !owner &&
        offer(record, 'people.save', {
          label: 'Devices and chats',
          onSelect: () => (personDialog.value = { kind: 'details', id }),
        }),
    ]),
    sectionOf([
      !owner &&
        joined &&
        status !== 'revoked' &&
        offer(record, 'people.revoke', { label: 'Remove access', danger: true, onSelect: () => revokePerson(person) }),
      !owner &&
        !joined &&
        offer(record, 'people.remove', { label: 'Remove', danger: true, onSelect: () => removePerson(person) }),
    ]),
  ];
}
