import { useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { addressToUrl } from '../../../../common/web-address.ts';
import { IconButton } from '../../controls/button.tsx';
import { TextInput } from '../../controls/fields/text-field.tsx';
import { openOutside } from '../../foundation/platform.ts';
import { useAddressAsk } from './use-address-ask.ts';

/** Websites live in the desktop's own browser. Without it, what is typed here opens outside the app. */
export function AddressBar() {
  const form = useRef<HTMLFormElement>(null);
  const [text, setText] = useState('');
  const [problem, setProblem] = useState('');
  useAddressAsk(() => form.current?.querySelector('input')?.focus());

  function onSubmit(event: Event): void {
    event.preventDefault();
    if (!text.trim()) return;
    try {
      openOutside(addressToUrl(text));
      change('');
    } catch (error) {
      setProblem(errorText(error));
    }
  }

  function change(typed: string): void {
    setText(typed);
    setProblem('');
  }

  return (
    <form ref={form} onSubmit={onSubmit}>
      <TextInput
        aria-label="Address"
        placeholder="Enter URL"
        spellcheck={false}
        autocapitalize="off"
        aria-invalid={problem !== ''}
        value={text}
        onChange={change}
      />
      <IconButton type="submit" icon="arrow-right" size="small" label="Go to website" />
      {problem && <small role="alert">{problem}</small>}
    </form>
  );
}
