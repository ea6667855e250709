import { useEffect, useRef, useState } from 'preact/hooks';
import type { Account } from '../../../../../common/records/account.ts';
import { secretIdOf } from '../../../../../common/secrets/secret-handles.ts';
import { Button } from '../../../controls/button.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { showToast } from '../../../controls/notices/toasts.ts';
import { newKeyWanted } from '../../../data/models.ts';
import { changeSecretValue } from '../../../secrets/change-secret-value.ts';
import { replaceAccount } from '../accounts/account-actions.ts';
import type { AccountControls } from './account-controls.ts';

/** For an account whose key is refused or gone. */
export function NewKeyField({ account, disabled, run }: AccountControls) {
  const [typed, setTyped] = useState('');
  const form = useRef<HTMLFormElement>(null);
  const isWanted = newKeyWanted.value;
  useEffect(() => {
    if (!isWanted) return;
    newKeyWanted.value = false;
    form.current?.querySelector('input')?.focus();
  }, [isWanted]);
  const save = () =>
    run(async () => {
      await replaceKey(account, typed.trim());
      setTyped('');
      showToast({ title: 'New key stored', body: 'It is kept encrypted and never shown again.' });
    });
  return (
    <form
      ref={form}
      class="line"
      onSubmit={(event) => {
        event.preventDefault();
        if (typed.trim()) void save();
      }}
    >
      <TextInput
        type="password"
        aria-label={`New key for ${account.label}`}
        placeholder="New API key"
        value={typed}
        onChange={setTyped}
      />
      <Button type="submit" variant="primary" disabled={disabled || !typed.trim()}>
        Save key
      </Button>
    </form>
  );
}

/** The new value takes the old one's place in the secrets, from where the account has it. One that is gone has no place. */
async function replaceKey(account: Account, apiKey: string): Promise<void> {
  const { provider, label, baseUrl, secretId = '' } = account;
  if (await changeSecretValue(secretIdOf(secretId) ?? secretId, apiKey, apiKey.slice(-4))) return;
  await replaceAccount(account, { provider, label, baseUrl, apiKey });
}
