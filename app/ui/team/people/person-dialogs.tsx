import { useEffect } from 'preact/hooks';
import { peopleById } from '../../data/organisation.ts';
import { personDialog } from '../../foundation/page-signals.ts';
import { PersonAccessDialog } from './person-access-dialog.tsx';
import { PersonEditDialog } from './person-edit-dialog.tsx';

const close = () => (personDialog.value = null);

export function PersonDialogs() {
  const asked = personDialog.value;
  const person = peopleById.value.get(asked?.id ?? '');
  useEffect(() => void (person || close()), [person]);
  if (!person) return null;
  const Shown = asked?.kind === 'edit' ? PersonEditDialog : PersonAccessDialog;
  return <Shown key={person.id} person={person} onClose={close} />;
}
