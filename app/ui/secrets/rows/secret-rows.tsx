import type { NamedValue } from '../../../../common/secrets/parse-secrets-text.ts';
import { capitalized } from '../../../../common/text/cut-text.ts';
import { IconButton } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { SecretInput } from '../secret-input.tsx';
import type { SecretRow } from './row-rules.ts';
import { splitPastedRows, tidyRows } from './row-rules.ts';
import './secret-rows.css';

interface SecretRowsProps {
  rows: readonly SecretRow[];
  onChange(rows: SecretRow[]): void;
  masked?(row: SecretRow): boolean;
  /** Without it, Enter submits the form around the rows. */
  onEnter?(): void;
}

export function SecretRows({ rows, onChange, masked, onEnter }: SecretRowsProps) {
  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || event.shiftKey) return;
    event.preventDefault();
    onEnter?.();
  }

  function cell(row: SecretRow, index: number, column: keyof NamedValue) {
    const label = capitalized(column);
    return {
      'aria-label': `${label} ${index + 1}`,
      placeholder: label,
      value: row[column],
      onChange: (text: string) => onChange(tidyRows(rows.with(index, { ...row, [column]: text }))),
      ...(onEnter && { onKeyDown }),
      onPaste(event: ClipboardEvent): void {
        event.stopPropagation();
        const split = splitPastedRows(rows, index, column, event.clipboardData?.getData('text/plain') ?? '');
        if (!split) return;
        event.preventDefault();
        onChange(split);
      },
    };
  }

  return (
    <div class="secret-rows">
      {rows.map((row, index) => (
        <div key={row.id} class="line">
          <TextInput spellcheck={false} {...cell(row, index, 'name')} />
          <SecretInput masked={masked?.(row)} {...cell(row, index, 'value')} />
          {index < rows.length - 1 && (
            <IconButton
              icon="x"
              size="small"
              label={`Remove row ${index + 1}`}
              title="Remove"
              onClick={() => onChange(tidyRows(rows.toSpliced(index, 1)))}
            />
          )}
        </div>
      ))}
    </div>
  );
}
