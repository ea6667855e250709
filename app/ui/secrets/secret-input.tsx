import { classes } from '../controls/classes.ts';
import { Field } from '../controls/fields/field.tsx';
import { TextAreaInput } from '../controls/fields/text-field.tsx';
import './secret-input.css';

type SecretInputProps = Parameters<typeof TextAreaInput>[0] & { masked?: boolean };

/** An area, so that a key of several lines keeps them and no password manager offers to save it. */
export function SecretInput({ masked = true, ...area }: SecretInputProps) {
  return (
    <TextAreaInput
      class={classes('secret-input', masked && 'masked')}
      rows={1}
      wrap="off"
      spellcheck={false}
      autocomplete="off"
      autocorrect="off"
      autocapitalize="off"
      onKeyDown={submitByEnter}
      {...area}
    />
  );
}

export function SecretField({ label, ...input }: { label: string } & SecretInputProps) {
  return <Field label={label}>{(control) => <SecretInput {...control} {...input} />}</Field>;
}

/** Enter would add a line break that nobody sees. */
function submitByEnter(event: KeyboardEvent & { currentTarget: HTMLTextAreaElement }): void {
  if (event.key !== 'Enter' || event.shiftKey) return;
  event.preventDefault();
  event.currentTarget.form?.requestSubmit();
}
