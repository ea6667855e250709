import { useId, useState } from 'preact/hooks';
import { compareVersions } from '../../../../common/compare-versions.ts';
import { humanId } from '../../../../common/ids.ts';
import { memberScopes, type Person } from '../../../../common/records/person.ts';
import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { Dialog } from '../../controls/layers/dialog.tsx';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { changedFields } from '../../data/changed-fields.ts';
import { systemInfo } from '../../data/load/store-state.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { putPerson } from './change-person.ts';
import { eachText, formOf, PersonForm } from './person-form.tsx';
import { PersonPermissions } from './person-permissions.tsx';

export function PersonEditDialog({ person, onClose }: { person: Person; onClose(): void }) {
  const { id, name, owner } = person;
  const formId = useId();
  const [opened] = useState(formOf(person));
  const [openedScopes] = useState(memberScopes(person));
  const [form, setForm] = useState(opened);
  const [scopes, setScopes] = useState(openedScopes);
  const [saving, run] = useBusyAction();
  const valid = owner || form.name.trim() !== '';
  const hasPermissions = !owner && person.status !== 'revoked';

  async function save(event: Event): Promise<void> {
    event.preventDefault();
    if (!valid) return;
    const changes = changedFields(opened, {
      ...form,
      ...eachText((text) => form[text].trim()),
      name: form.name.trim(),
    });
    const permissions = form.role === 'ceo' ? {} : changedFields(openedScopes, scopes);
    // An older PC would take away what is left out.
    const takesOne = compareVersions(systemInfo.peek()?.version ?? '', '0.3.61') >= 0;
    const params = {
      id,
      ...changes,
      ...(changes.managerId === '' && { managerId: null }),
      ...(Object.keys(permissions).length > 0 && {
        scopes: takesOne ? permissions : { ...memberScopes(person), ...permissions },
      }),
    };
    if (await run(() => rpc.call('people.save', params).then(putPerson), 'Could not save')) onClose();
  }

  return (
    <Dialog open title={owner && id === humanId ? 'You' : `Edit ${name}`} width={460} onClose={onClose}>
      <form id={formId} class="stack" onSubmit={save}>
        <PersonForm person={person} value={form} onChange={setForm} />
        {hasPermissions && (
          <PersonPermissions ceo={form.role === 'ceo'} opened={openedScopes} value={scopes} onChange={setScopes} />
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
