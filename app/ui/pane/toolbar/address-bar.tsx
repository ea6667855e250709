import { useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../common/errors.ts';
import { addressToUrl } from '../../../../common/web-address.ts';
import { openOutside } from '../../foundation/platform.ts';
import { usePaneSpace } from '../pane-space.ts';
import { openWebsite, websitePc } from '../tabs/open-website.ts';
import { AddressForm } from './address-form.tsx';
import { useAddressAsk } from './use-address-ask.ts';

/** Websites live in the PC's own browser. Without it, what is typed into the new tab opens outside the app. */
export function AddressBar({ tab }: { tab: string }) {
  const space = usePaneSpace();
  const form = useRef<HTMLFormElement>(null);
  const [text, setText] = useState('');
  const [problem, setProblem] = useState('');
  useAddressAsk(() => form.current?.querySelector('input')?.focus());

  function go(): void {
    try {
      const url = addressToUrl(text);
      if (websitePc.peek()) openWebsite(url, { replace: tab, space });
      else openOutside(url);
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
