import { useState } from 'preact/hooks';
import { Callout } from '../../controls/callout.tsx';
import { Group } from '../../controls/layout/group.tsx';
import { Rows } from '../../controls/layout/rows.tsx';
import { canCall } from '../../foundation/link/session.ts';
import { AddSecretsBand } from '../../secrets/add-secrets-band.tsx';
import type { FormTarget } from '../../secrets/form/form-state.ts';
import { ListState } from '../list-state.tsx';
import { BulkActions, mayDeleteSecrets } from './bulk-actions.tsx';
import { deleteEntry } from './entry-actions.ts';
import type { SecretEntry } from './secret-entries.ts';
import { routeLabel } from './secret-entries.ts';
import { SecretEntryRow } from './secret-entry-row.tsx';
import { isSelected, selectionOf, withTick } from './selection.ts';
import { useCatalog } from './use-catalog.ts';
import './secrets-page.css';

export function SecretsPage() {
  const { entries, notices, error, loading, reload } = useCatalog();
  const [selection, setSelection] = useState(() => selectionOf('none'));
  const [form, setForm] = useState<{ key: string; target?: FormTarget }>();
  const mayDelete = mayDeleteSecrets();
  const selects = mayDelete || canCall('secrets.export');
  // The form of an entry that is gone would store it anew.
  const openForm = form?.target && !entries.some(({ id }) => id === form.key) ? undefined : form;

  function row(entry: SecretEntry) {
    const { id, target } = entry;
    const mayEdit = mayDelete && canCall(target.group ? 'secrets.saveGroup' : 'secrets.save');
    return (
      <SecretEntryRow
        key={id}
        entry={entry}
        selected={isSelected(selection, entry)}
        onSelect={selects ? (ticked) => setSelection(withTick(selection, id, ticked)) : undefined}
        onEdit={mayEdit ? () => setForm({ key: id, target }) : undefined}
        onDelete={mayDelete ? () => deleteEntry(entry).then(reload) : undefined}
      />
    );
  }

  function list() {
    if (error || loading || entries.length === 0)
      return (
        <Rows>
          <ListState loading={loading} error={error} empty>
            No secrets stored
          </ListState>
        </Rows>
      );
    return [...new Set(entries.map(({ route }) => route))].map((route) => {
      const own = entries.filter((entry) => entry.route === route);
      const notice = notices.find(({ id }) => id === route);
      return (
        <div key={route} class="secret-route">
          <h3>{routeLabel(route)}</h3>
          {notice && <Callout tone="warn">{notice.text}</Callout>}
          <Rows>{own.map(row)}</Rows>
        </div>
      );
    });
  }

  const actions = selects && (
    <BulkActions
      empty={entries.length === 0}
      selected={error || loading ? [] : entries.filter((entry) => isSelected(selection, entry))}
      onBase={(base) => setSelection(selectionOf(base))}
      onDeleted={reload}
    />
  );
  return (
    <Group
      title="Secrets"
      hint="Grouped by route. Agents add their own and use each by its handle; values stay encrypted and are never shown."
      actions={actions}
    >
      {canCall('secrets.save') && (
        <AddSecretsBand
          form={openForm}
          onForm={(open) => setForm(open ? { key: 'new' } : undefined)}
          onSaved={reload}
        />
      )}
      {list()}
    </Group>
  );
}
