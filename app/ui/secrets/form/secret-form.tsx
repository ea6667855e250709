import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import type { SecretInfo } from '../../../../common/records/secret.ts';
import { maxSecretName, maxSecretPurpose } from '../../../../common/written-limits.ts';
import { Button } from '../../controls/button.tsx';
import { Field } from '../../controls/fields/field.tsx';
import { TextArea, TextField } from '../../controls/fields/text-field.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useDraftText } from '../../controls/hooks/use-draft.ts';
import { DialogActions } from '../../controls/layers/dialog-actions.tsx';
import { Select } from '../../controls/select/select.tsx';
import { storedEncrypted } from '../secret-band-foot.tsx';
import { SecretField } from '../secret-input.tsx';
import { secretKindOptions } from '../secret-labels.ts';
import type { FormTarget, SecretFormState } from './form-state.ts';
import { formOfKind, startingForm } from './form-state.ts';
import { InputRecordingLog } from './input-recording-log.tsx';
import { formProblem, saveForm } from './save-form.ts';
import { SecretGroupFields } from './secret-group-fields.tsx';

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
