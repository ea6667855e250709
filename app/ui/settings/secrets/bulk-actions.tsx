import { Button } from '../../controls/button.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { canCall } from '../../foundation/link/session.ts';
import { deleteEntries, exportEntries } from './entry-actions.ts';
import type { SecretEntry } from './secret-entries.ts';
import type { SecretSelection } from './selection.ts';

interface BulkActionsProps {
  empty: boolean;
  selected: readonly SecretEntry[];
  onBase(base: SecretSelection['base']): void;
  onDeleted(): unknown;
}

export function mayDeleteSecrets(): boolean {
  return canCall('secrets.delete') && canCall('secrets.deleteGroup');
}

export function BulkActions({ empty, selected, onBase, onDeleted }: BulkActionsProps) {
  const [exporting, runExport] = useBusyAction();
  const [deleting, runDelete] = useBusyAction();
  const stored = selected.filter(({ target }) => !target.missing);
  return (
    <div class="line wrap">
      <span class="line secret-bases">
        <Button variant="ghost" disabled={empty} onClick={() => onBase('all')}>
          All
        </Button>
        <Button variant="ghost" disabled={empty} onClick={() => onBase('none')}>
          None
        </Button>
      </span>
      <span class="count">{selected.length} selected</span>
      {canCall('secrets.export') && (
        <Button
          busy={exporting}
          disabled={deleting || stored.length === 0}
          onClick={() => runExport(() => exportEntries(stored), 'Could not export')}
        >
          Export
        </Button>
      )}
      {mayDeleteSecrets() && (
        <Button
          danger
          busy={deleting}
          disabled={exporting || selected.length === 0}
          onClick={() => runDelete(() => deleteEntries(selected).then(onDeleted))}
        >
          Delete
        </Button>
      )}
    </div>
  );
}
