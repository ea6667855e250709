import { maxSecretFieldName } from '../../../../common/written-limits.ts';
import { Button } from '../../controls/button.tsx';
import { Field } from '../../controls/fields/field.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { Select } from '../../controls/select/select.tsx';
import { SecretInput } from '../secret-input.tsx';
import { fieldKindOptions, fieldLabel } from '../secret-labels.ts';
import type { GroupField, GroupForm } from './form-state.ts';
import { blankField, maxGroupFields } from './form-state.ts';

export function SecretGroupFields({ form, onChange }: { form: GroupForm; onChange(form: GroupForm): void }) {
  const { kind, fields } = form;
  const setFields = (next: GroupField[]) => onChange({ ...form, fields: next });
  return (
    <>
      {fields.map((field, index) => (
        <GroupFieldRow
          key={field.key}
          entry={field}
          number={index + 1}
          onChange={(changes) => setFields(fields.with(index, { ...field, ...changes }))}
          onDrop={fields.length > 1 ? () => setFields(fields.toSpliced(index, 1)) : undefined}
        />
      ))}
      {kind === 'other' && fields.length < maxGroupFields && (
        <div>
          <Button icon="plus" onClick={() => setFields([...fields, blankField()])}>
            Add field
          </Button>
        </div>
      )}
    </>
  );
}

interface GroupFieldRowProps {
  entry: GroupField;
  number: number;
  onChange(changes: Partial<GroupField>): void;
  onDrop?(): void;
}

function GroupFieldRow({ entry, number, onChange, onDrop }: GroupFieldRowProps) {
  const { id, template, removed, field, kind, value } = entry;
  const hint = fieldHint(entry);
  const input = {
    masked: kind !== 'text',
    disabled: removed,
    value: removed ? '' : value,
    placeholder: valuePlaceholder(entry),
    onChange: (typed: string) => onChange({ value: typed }),
  };

  if (id || template) {
    const label = fieldLabel(field);
    const toggle = removed ? 'Keep' : 'Remove';
    return (
      <Field label={label} hint={hint}>
        {(control) => (
          <div class="line">
            <SecretInput {...control} {...input} />
            {id && (
              <Button large aria-label={`${toggle} ${label}`} onClick={() => onChange({ removed: !removed })}>
                {toggle}
              </Button>
            )}
          </div>
        )}
      </Field>
    );
  }
  return (
    <div class="field">
      <div class="line">
        <TextInput
          aria-label={`Field ${number} name`}
          placeholder="Field name"
          maxChars={maxSecretFieldName}
          value={field}
          onChange={(typed) => onChange({ field: typed })}
        />
        <Select
          label={`Field ${number} type`}
          value={kind}
          options={fieldKindOptions}
          onChange={(chosen) => onChange({ kind: chosen })}
        />
      </div>
      <div class="line">
        <SecretInput aria-label={`Field ${number} value`} {...input} placeholder="Value" />
        {onDrop && (
          <Button large aria-label={`Remove field ${number}`} onClick={onDrop}>
            Remove
          </Button>
        )}
      </div>
      {hint && <small>{hint}</small>}
    </div>
  );
}

function valuePlaceholder({ id, unreadable, removed }: GroupField): string | undefined {
  if (!id) return undefined;
  if (removed) return 'Removed on save';
  return unreadable ? 'Re-enter the value' : 'Empty keeps the stored value';
}

function fieldHint({ field, kind }: GroupField): string | undefined {
  if (kind === 'totp')
    return 'Optional. The otpauth:// link or the key shown under "enter key manually". Agents then fill the current code.';
  return field === 'cvc' ? 'Stays encrypted; agents only get a handle' : undefined;
}
