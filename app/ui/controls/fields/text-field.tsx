import './input.css';
import type { ComponentProps } from 'preact';
import { tooLongText } from '../../../../common/text/too-long.ts';
import { classes } from '../classes.ts';
import { Field, type FieldTexts } from './field.tsx';

interface TextValue {
  value: string;
  /** Called at every key. */
  onChange(value: string): void;
  class?: string;
  /** What the place takes. What is longer stays in the field, which says so: a browser's `maxLength` would cut it. */
  maxChars?: number;
}

type InputType = 'text' | 'password' | 'email' | 'url' | 'tel' | 'number' | 'date' | 'time' | 'datetime-local';
type Own = keyof TextValue | 'label' | 'type' | 'role' | 'list' | 'maxLength';

export type TextInputProps = TextValue &
  Omit<ComponentProps<'input'>, Own> & { type?: InputType; list?: string; role?: 'combobox' };
type TextAreaProps = TextValue & Omit<ComponentProps<'textarea'>, Own | 'rows'> & { rows?: number };

/** Without a label of its own: it needs an `aria-label`, or a `Field` around it. */
export function TextInput({ onChange, type = 'text', class: extra, maxChars, ...rest }: TextInputProps) {
  const { surplus, control } = surplusOf(rest.value, maxChars);
  // Preact types an input by one `type` at a time; all of these take the same props.
  return (
    <>
      <input
        type={type as 'text'}
        class={classes('input', extra)}
        autocomplete="off"
        onInput={(event) => onChange(event.currentTarget.value)}
        {...rest}
        {...control}
      />
      {surplus}
    </>
  );
}

/** At least as many lines high as `rows`; it grows with its text. */
export function TextAreaInput({ onChange, class: extra, rows = 3, maxChars, ...rest }: TextAreaProps) {
  const { surplus, control } = surplusOf(rest.value, maxChars);
  return (
    <>
      <textarea
        class={classes('input', extra)}
        style={{ '--rows': rows }}
        rows={rows}
        onInput={(event) => onChange(event.currentTarget.value)}
        {...rest}
        {...control}
      />
      {surplus}
    </>
  );
}

/** No form sends a text that is too long. */
function surplusOf(text: string, maxChars?: number) {
  const problem = tooLongText(text, maxChars);
  return {
    surplus: <Surplus problem={problem} />,
    control: {
      // Only then: it takes the place of a `ref` that is given.
      ...(maxChars && {
        ref: (field: HTMLInputElement | HTMLTextAreaElement | null) => field?.setCustomValidity(problem),
      }),
      ...(problem && { 'aria-invalid': true }),
    },
  };
}

/** What is more than its place takes. */
export function Surplus({ problem }: { problem: string }) {
  return problem ? (
    <small role="alert" class="toned tone-error">
      {problem}
    </small>
  ) : null;
}

export function TextField({ label, hint, problem, ...input }: FieldTexts & TextInputProps) {
  return (
    <Field label={label} hint={hint} problem={problem}>
      {(control) => <TextInput {...control} {...input} />}
    </Field>
  );
}

export function TextArea({ label, hint, problem, ...area }: FieldTexts & TextAreaProps) {
  return (
    <Field label={label} hint={hint} problem={problem}>
      {(control) => <TextAreaInput {...control} {...area} />}
    </Field>
  );
}
