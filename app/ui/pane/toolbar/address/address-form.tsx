import type { Ref } from 'preact';
import { IconButton } from '../../../controls/button.tsx';
import { TextInput, type TextInputProps } from '../../../controls/fields/text-field.tsx';
import { staysInside } from '../../../controls/listen.ts';

interface AddressFormProps extends Omit<TextInputProps, 'onSubmit' | 'form'> {
  form?: Ref<HTMLFormElement>;
  problem?: string;
  onSubmit(): void;
  /** Neither the field nor its button has the focus any more. */
  onLeave?(): void;
}

export function AddressForm({ form, problem, disabled, onSubmit, onLeave, ...input }: AddressFormProps) {
  function submit(event: Event): void {
    event.preventDefault();
    if (input.value.trim()) onSubmit();
  }

  function onFocusOut(event: FocusEvent): void {
    if (!staysInside(event)) onLeave?.();
  }

  return (
    <form ref={form} onSubmit={submit} onFocusOut={onFocusOut}>
      <TextInput
        aria-label="Address"
        placeholder={disabled ? undefined : 'Enter URL'}
        spellcheck={false}
        autocapitalize="off"
        aria-invalid={Boolean(problem)}
        disabled={disabled}
        {...input}
      />
      <IconButton
        type="submit"
        icon="arrow-right"
        size="small"
        label="Go to website"
        disabled={disabled}
        // Not every browser gives a pressed button the focus; the field keeps it.
        onMouseDown={(event) => event.preventDefault()}
      />
      {problem && <small role="alert">{problem}</small>}
    </form>
  );
}
