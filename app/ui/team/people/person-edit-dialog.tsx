import { useId, useState } from 'preact/hooks';
import { humanId } from '../../../../common/ids.ts';
import type { Person } from '../../../../common/records/person.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { rpc } from '../../foundation/link/rpc.ts';
import { ownerAsSeen } from '../team-lists.ts';
import { putPerson } from './change-person.ts';
import type { PersonFormValue } from './person-form.tsx';
import { PersonForm } from './person-form.tsx';
import { PersonPermissions } from './person-permissions.tsx';

export function PersonEditDialog({ person, onClose }: { person: Person; onClose(): void }) {
  const { id, name, title, role, owner, managerId = ownerAsSeen.value } = person;
  const formId = useId();
  const [opened] = useState({ role, scopes: person.scopes });
  const [form, setForm] = useState<PersonFormValue>({ name, title, managerId, role });
  const [scopes, setScopes] = useState(opened.scopes);
  const [saving, run] = useBusyAction();
  const valid = owner || form.name.trim() !== '';
  const hasPermissions = !owner && person.status !== 'revoked';

  async function save(event: Event): Promise<void> {
    event.preventDefault();
    if (!valid) return;
    const params = {
      id,
      title: form.title.trim(),
      ...(!owner && { name: form.name.trim(), managerId: form.managerId || null }),
      ...(hasPermissions && form.role !== 'ceo' && { scopes }),
      ...(form.role !== opened.role && { role: form.role }),
    };
    if (await run(() => rpc.call('people.save', params).then(putPerson), 'Could not save')) onClose();
  }

  return (
    <Dialog open title={owner && id === humanId ? 'You' : `Edit ${name}`} width={460} onClose={onClose}>
      <form id={formId} class="stack" onSubmit={save}>
        <PersonForm person={person} value={form} onChange={setForm} />
        {hasPermissions && (
          <PersonPermissions ceo={form.role === 'ceo'} opened={opened.scopes} value={scopes} onChange={setScopes} />
        )}
      </form>
      <DialogActions>
        <Button large onClick={onClose}>
          Cancel
        </Button>
        <Button large type="submit" form={formId} variant="primary" busy={saving} disabled={!valid}>
          Save
        </Button>
      </DialogActions>
    </Dialog>
  );
}
