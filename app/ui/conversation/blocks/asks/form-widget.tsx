import { useState } from 'preact/hooks';
import type { FormField } from '../../../../../common/blocks/block.ts';
import { maxBodyLength } from '../../../../../common/chats/line-limits.ts';
import { dropUndefined } from '../../../../../common/columns.ts';
import { asObject, ownValue } from '../../../../../common/json.ts';
import { Button } from '../../../controls/button.tsx';
import { Checkbox } from '../../../controls/choices/checkbox.tsx';
import { Field } from '../../../controls/fields/field.tsx';
import { TextAreaInput, TextInput } from '../../../controls/fields/text-field.tsx';
import { useDraftState } from '../../../controls/hooks/use-draft.ts';
import { Select } from '../../../controls/select/select.tsx';
import { needsHttps } from '../../../foundation/link/needs-https.ts';
import { secretsAllowed } from '../../../foundation/platform.ts';
import { ControlLabel } from '../control-label.tsx';
import type { FormValue } from './form-values.ts';
import { fieldStartValue, formFieldAnswer, formFieldProblem } from './form-values.ts';
import type { WidgetProps } from './widget.ts';

export function FormWidget({ block, draftKey, noteTyped, submit, busy }: WidgetProps<'form'>) {
  const { fields } = block;
  const read = (draft: unknown) => {
    const plain = fields.filter(({ kind }) => kind !== 'secret');
    return Object.fromEntries(
      plain.map((field) => [field.name, fieldStartValue(field, ownValue(asObject(draft), field.name))]),
    );
  };
  const [values, changeValues] = useDraftState(`${draftKey}.values`, read, noteTyped);
  const [secrets, setSecrets] = useState(new Map<string, FormValue>());
  const [tried, setTried] = useState(false);
  const valueIn = ({ kind, name }: FormField) => (kind === 'secret' ? secrets.get(name) : values[name]) ?? '';
  const needsHttps = fields.some((field) => field.required && isBarred(field));
  const isTooLong = (value: FormValue) => typeof value === 'string' && value.length > maxBodyLength;
  const hasProblem = fields.some((field) => formFieldProblem(field, valueIn(field)) || isTooLong(valueIn(field)));

  function change({ kind, name }: FormField, value: FormValue): void {
    if (kind === 'secret') setSecrets((before) => new Map(before).set(name, value));
    else changeValues((before) => ({ ...before, [name]: value }));
  }

  async function send(event: Event): Promise<void> {
    event.preventDefault();
    setTried(true);
    if (hasProblem || busy) return;
    const answers = Object.fromEntries(fields.map((field) => [field.name, formFieldAnswer(field, valueIn(field))]));
    if (await submit({ values: dropUndefined(answers) })) setSecrets(new Map());
  }

  return (
    <form class="stack" noValidate onSubmit={send}>
      {fields.map((field) => (
        <FormInput
          key={field.name}
          field={field}
          value={valueIn(field)}
          problem={tried ? formFieldProblem(field, valueIn(field)) : undefined}
          disabled={busy}
          onChange={(value) => change(field, value)}
        />
      ))}
      <div>
        <Button large type="submit" variant="primary" busy={busy} disabled={needsHttps || (tried && hasProblem)}>
          {block.submit ?? 'Send'}
        </Button>
      </div>
    </form>
  );
}

function isBarred({ kind }: FormField): boolean {
  return kind === 'secret' && !secretsAllowed;
}

interface FormInputProps {
  field: FormField;
  value: FormValue;
  problem?: string;
  disabled: boolean;
  onChange(value: FormValue): void;
}

function FormInput({ field, value, problem, disabled, onChange }: FormInputProps) {
  const { kind, required, placeholder, options = [], domain } = field;
  const label = (
    <>
      <ControlLabel text={field.label} />
      {required && ' *'}
    </>
  );
  if (typeof value === 'boolean')
    return <Checkbox label={label} checked={value} disabled={disabled} onChange={onChange} />;
  const barred = isBarred(field);
  const choices = options.map((option) => ({ value: option, label: option }));
  if (!required || !value) choices.unshift({ value: '', label: '–' });
  return (
    <Field
      label={label}
      hint={barred ? needsHttps('A secret') : domain && `For ${domain}`}
      problem={barred ? undefined : problem}
    >
      {(control) => {
        const input = { ...control, value, placeholder, disabled: disabled || barred, onChange };
        if (kind === 'select') return <Select {...input} label={field.label} options={choices} />;
        if (kind === 'longtext') return <TextAreaInput {...input} rows={4} maxChars={maxBodyLength} />;
        if (kind === 'secret') return <TextInput {...input} type="password" spellcheck={false} />;
        if (kind === 'number') return <TextInput {...input} inputMode="decimal" />;
        return <TextInput {...input} type={kind === 'toggle' ? 'text' : kind} />;
      }}
    </Field>
  );
}
