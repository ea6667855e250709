import { useRef, useState } from 'preact/hooks';
import { displayUrl } from '../../../../common/web-address.ts';
import { AddressForm } from '../toolbar/address-form.tsx';

interface LiveAddressBarProps {
  url: string;
  disabled: boolean;
  /** Gets the text as it was typed. */
  onGo(typed: string): void;
}

/** The address of a page that moves by itself; what the person types meanwhile stays. */
export function LiveAddressBar({ url, disabled, onGo }: LiveAddressBarProps) {
  const form = useRef<HTMLFormElement>(null);
  /** Nothing unless it is being edited. */
  const [typed, setTyped] = useState<string>();

  function go(): void {
    onGo((typed ?? url).trim());
    setTyped(undefined);
    form.current?.querySelector('input')?.blur();
  }

  return (
    <AddressForm
      form={form}
      value={typed ?? displayUrl(url)}
      disabled={disabled}
      onChange={setTyped}
      onFocus={() => setTyped((text) => text ?? url)}
      onLeave={() => setTyped(undefined)}
      onSubmit={go}
    />
  );
}
