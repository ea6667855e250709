import { humanId } from '../../../../common/ids.ts';
import type { Person } from '../../../../common/records/person.ts';
import { hasJoined } from '../../../../common/records/person.ts';
import type { MenuSection } from '../../controls/menus/menu-sections.ts';
import { sectionOf } from '../../controls/menus/menu-sections.ts';
import { messageAgent } from '../../conversation/new-chat/create-chat.ts';
import { canCall } from '../../foundation/link/session.ts';
import { personDialog } from '../../foundation/page-signals.ts';
import { removePerson, revokePerson } from '../people/change-person.ts';
export function mayEditPerson({ fromEmployer }: Person): boolean {
  return canCall('people.save') && !fromEmployer;
}

export function personMenu(person: Person): MenuSection[] {
  const { id, status } = person;
  const edits = mayEditPerson(person);
  const manages = edits && !person.owner;
  const reachable = id !== humanId && status === 'active' && canCall('chats.direct');
  return [
    sectionOf([reachable && { label: 'Message', onSelect: () => messageAgent(id) }]),
    sectionOf([
      edits && { label: 'Edit', onSelect: () => (personDialog.value = { kind: 'edit', id }) },
      manages && { label: 'Devices and chats', onSelect: () => (personDialog.value = { kind: 'details', id }) },
    ]),
    sectionOf([
      manages &&
        hasJoined(person) &&
        status !== 'revoked' && { label: 'Remove access', danger: true, onSelect: () => revokePerson(person) },
      manages && !hasJoined(person) && { label: 'Remove', danger: true, onSelect: () => removePerson(person) },
    ]),
  ];
}
