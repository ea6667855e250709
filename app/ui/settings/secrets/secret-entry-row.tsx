import { firstLine } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { Button } from '../../controls/button.tsx';
import { Check } from '../../controls/choices/checkbox.tsx';
import { secretKindLabel } from '../../secrets/secret-labels.ts';
import type { SecretEntry } from './secret-entries.ts';

interface SecretEntryRowProps {
  entry: SecretEntry;
  selected: boolean;
  onSelect?(selected: boolean): void;
  onEdit?(): void;
  onDelete?(): void;
}

export function SecretEntryRow({ entry, selected, onSelect, onEdit, onDelete }: SecretEntryRowProps) {
  const { name, hint, target } = entry;
  return (
    <div class="setting secret-entry">
      {onSelect && <Check label={`Select ${name}`} checked={selected} onChange={onSelect} />}
      <div class="text">
        <b>{name}</b>
        <FactLine entry={entry} />
      </div>
      <div class="control">
        {!target.missing &&
          (hint ? (
            <code class="muted ellipsis">{hint}</code>
          ) : (
            <code class="muted" role="img" aria-label="Hidden value">
              ••••••••
            </code>
          ))}
        {onEdit && (
          <Button variant="ghost" aria-label={`Edit ${name}`} onClick={onEdit}>
            Edit
          </Button>
        )}
        {onDelete && (
          <Button variant="ghost" aria-label={`Delete ${name}`} onClick={onDelete}>
            Delete
          </Button>
        )}
      </div>
    </div>
  );
}

function FactLine({ entry: { description = '', kind, tags, problem, usedByApp, source } }: { entry: SecretEntry }) {
  const before = presentTexts([firstLine(description).trim(), secretKindLabel(kind), tags?.join(', ')]);
  const after = presentTexts([usedByApp && 'Used by the app', source && `Saved from ${source}`]);
  return (
    <small>
      {before.join(' · ')}
      {problem && (
        <>
          {' · '}
          <span class="toned tone-warn">{problem}</span>
        </>
      )}
      {after.map((fact) => ` · ${fact}`)}
    </small>
  );
}
