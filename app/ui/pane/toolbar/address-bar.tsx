import { useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { addressToUrl } from '../../../../common/web-address.ts';
import { openOutside } from '../../foundation/platform.ts';
import { AddressForm } from './address-form.tsx';
import { useAddressAsk } from './use-address-ask.ts';

/** Websites live in the desktop's own browser. Without it, what is typed here opens outside the app. */
export function AddressBar() {
  const form = useRef<HTMLFormElement>(null);
  const [text, setText] = useState('');
  const [problem, setProblem] = useState('');
  useAddressAsk(() => form.current?.querySelector('input')?.focus());

  function go(): void {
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

  return <AddressForm form={form} problem={problem} value={text} onChange={change} onSubmit={go} />;
}
