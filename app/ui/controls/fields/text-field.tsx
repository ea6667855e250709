import './input.css';
import type { ComponentProps } from 'preact';
import { classes } from '../classes.ts';
import { Field, type FieldTexts } from './field.tsx';

interface TextValue {
  value: string;
  /** Called at every key. */
  onChange(value: string): void;
  class?: string;
}

type InputType = 'text' | 'password' | 'email' | 'url' | 'tel' | 'number' | 'date' | 'time' | 'datetime-local';
type Own = keyof TextValue | 'label' | 'type' | 'role' | 'list';

export type TextInputProps = TextValue &
  Omit<ComponentProps<'input'>, Own> & { type?: InputType; list?: string; role?: 'combobox' };
type TextAreaProps = TextValue & Omit<ComponentProps<'textarea'>, Own | 'rows'> & { rows?: number };

/** Without a label of its own: it needs an `aria-label`, or a `Field` around it. */
export function TextInput({ onChange, type = 'text', class: extra, ...rest }: TextInputProps) {
  // Preact types an input by one `type` at a time; all of these take the same props.
  return (
    <input
      type={type as 'text'}
      class={classes('input', extra)}
      autocomplete="off"
      onInput={(event) => onChange(event.currentTarget.value)}
      {...rest}
    />
  );
}

/** At least as many lines high as `rows`; it grows with its text. */
export function TextAreaInput({ onChange, class: extra, rows = 3, ...rest }: TextAreaProps) {
  return (
    <textarea
      class={classes('input', extra)}
      style={{ '--rows': rows }}
      rows={rows}
      onInput={(event) => onChange(event.currentTarget.value)}
      {...rest}
    />
  );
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
