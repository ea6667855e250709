import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { displayUrl } from '../../../../common/web-address.ts';
import { AddressForm } from '../toolbar/address/address-form.tsx';
import { useAddressAsk } from '../toolbar/address/use-address-ask.ts';

interface LiveAddressBarProps {
  url: string;
  disabled: boolean;
  /** The pane's key for the address leads here. */
  takesAsks?: boolean;
  /** Gets the text as it was typed. */
  onGo(typed: string): void;
}

/** The address of a page that moves by itself; what the person types meanwhile stays. */
export function LiveAddressBar({ url, disabled, takesAsks = false, onGo }: LiveAddressBarProps) {
  const form = useRef<HTMLFormElement>(null);
  /** Nothing unless it is being edited. */
  const [typed, setTyped] = useState<string>();
  const editing = typed !== undefined;
  const justFocused = useRef(false);
  const field = () => form.current?.querySelector('input');
  useAddressAsk(() => {
    field()?.focus();
    field()?.select();
  }, takesAsks);
  // Whoever comes here mostly writes another address.
  useLayoutEffect(() => {
    if (editing) field()?.select();
  }, [editing]);

  function go(): void {
    onGo((typed ?? url).trim());
    setTyped(undefined);
    field()?.blur();
  }

  return (
    <AddressForm
      form={form}
      value={typed ?? displayUrl(url)}
      disabled={disabled}
      onChange={setTyped}
      onFocus={() => {
        justFocused.current = true;
        setTyped((text) => text ?? url);
      }}
      // The press that led here has set the cursor since.
      onClick={({ currentTarget }) => {
        if (justFocused.current && currentTarget.selectionStart === currentTarget.selectionEnd) currentTarget.select();
        justFocused.current = false;
      }}
      onLeave={() => setTyped(undefined)}
      onSubmit={go}
    />
  );
}
