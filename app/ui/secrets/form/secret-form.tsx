import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import type { RecordingLog, SecretInfo } from '../../../../common/records/secret.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { maxSecretFieldName, maxSecretName, maxSecretPurpose } from '../../../../common/written-limits.ts';
import { Button } from '../../controls/button.tsx';
import { Field } from '../../controls/fields/field.tsx';
import { TextArea, TextField, TextInput } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useDraftText } from '../../controls/hooks/use-draft.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { Select } from '../../controls/select/select.tsx';
import { rpc } from '../../foundation/link/rpc.ts';
import { storedEncrypted } from '../secret-band-foot.tsx';
import { SecretField, SecretInput } from '../secret-input.tsx';
import { fieldKindOptions, fieldLabel, secretKindOptions } from '../secret-labels.ts';
import {
  blankField,
  type FormTarget,
  formOfKind,
  type GroupField,
  type GroupForm,
  maxGroupFields,
  type SecretFormState,
  startingForm,
} from './form-state.ts';
import { formProblem, saveForm } from './save-form.ts';

const actionLabels = { record: 'Recorded', replay: 'Entered', refused: 'Refused', approved: 'Allowed again' };

interface SecretFormProps {
  target?: FormTarget;
  onDone(): void;
  onCancel(): void;
}

export function SecretForm({ target = {}, onDone, onCancel }: SecretFormProps) {
  const element = useRef<HTMLFormElement>(null);
  const [form, setForm] = useState(() => startingForm(target));
  const { secret, group, missing } = target;
  const id = (secret ?? group ?? missing)?.id;
  // What a new one is for says little without its name.
  const newName = useDraftText('secret.new.name');
  const purpose = useDraftText(`secret.${id ?? 'new'}`, form.purpose);
  const filled = { ...form, name: id ? form.name : newName.text, purpose: purpose.text };
  const [failure, setFailure] = useState<string>();
  const [busy, run] = useBusyAction();
  const problem = formProblem(filled, target);

  useLayoutEffect(() => {
    element.current?.scrollIntoView({ block: 'nearest' });
    element.current?.querySelector('input')?.focus({ preventScroll: true });
  }, []);

  function change(next: SecretFormState): void {
    setForm(next);
    setFailure(undefined);
  }

  function end(then: () => void): void {
    purpose.end();
    if (!id) newName.end();
    then();
  }

  function submit(event: Event): void {
    event.preventDefault();
    if (!problem)
      void run(() =>
        saveForm(filled, target).then(
          () => end(onDone),
          (error) => setFailure(errorText(error)),
        ),
      );
  }

  return (
    <form ref={element} class="stack" aria-label={secret || group ? 'Edit secret' : 'New secret'} onSubmit={submit}>
      <TextField
        label="Name"
        maxChars={maxSecretName}
        value={form.name}
        onChange={(name) => change({ ...form, name })}
        {...(id ? {} : newName.field)}
      />
      <TextArea label="What it is for" maxChars={maxSecretPurpose} {...purpose.field} />
      {!secret && !group && (
        <Field label="Type">
          {({ id }) => (
            <Select
              id={id}
              label="Type"
              value={secretKindOptions.find(({ value }) => value === form.kind)?.value}
              options={secretKindOptions}
              onChange={(kind) => change(formOfKind(form, kind))}
            />
          )}
        </Field>
      )}
      {'fields' in form ? (
        <SecretGroupFields form={form} onChange={change} />
      ) : secret?.kind === 'input-sequence' ? (
        <InputRecordingLog id={secret.id} />
      ) : (
        <SecretField label={valueLabel(secret)} value={form.value} onChange={(value) => change({ ...form, value })} />
      )}
      <DialogActions message={failure ?? problem ?? storedEncrypted.text} tone={failure ? 'error' : 'default'}>
        <Button large onClick={() => end(onCancel)}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" large disabled={problem !== undefined} busy={busy}>
          Save
        </Button>
      </DialogActions>
    </form>
  );
}

function valueLabel(stored: SecretInfo | undefined): string {
  if (!stored) return 'Value';
  return stored.unreadable ? 'Re-enter the value' : 'New value (empty keeps the stored one)';
}

function InputRecordingLog({ id }: { id: string }) {
  const { data: log, error, setData } = useLoad(() => rpc.call('secrets.inputLog', { id }), [id]);
  const [busy, run] = useBusyAction();
  if (error) return <small class="toned tone-error">{error}</small>;
  if (!log) return <small>Loading…</small>;

  const allow = () => run(async () => setData(await rpc.call('secrets.inputApprove', { id })));
  return (
    <div class="stack">
      <b>Input recording · {log.device}</b>
      {log.status === 'check' ? (
        <div class="line wrap">
          <small>
            The last replay looked like it did not work. The AI tries again only after you allow it here (or on the
            phone when it asks).
          </small>
          <Button busy={busy} onClick={allow}>
            Allow one more try
          </Button>
        </div>
      ) : (
        <small>Recorded on its device. To change it, ask the AI to record it again.</small>
      )}
      {log.entries
        .toSorted((a, b) => b.at - a.at)
        .map((entry, index) => (
          <small key={index}>{logLine(entry)}</small>
        ))}
    </div>
  );
}

function logLine({ at, action, agent, result }: RecordingLog): string {
  const time = new Date(at).toLocaleString(undefined, { dateStyle: 'short', timeStyle: 'short' });
  return presentTexts([time, actionLabels[action] ?? action, agent, result]).join(' · ');
}

function SecretGroupFields({ form, onChange }: { form: GroupForm; onChange(form: GroupForm): void }) {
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
