import { useState } from 'preact/hooks';
import { Button } from '../../../controls/button.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { hasMonthlyCredits } from '../accounts/plans.ts';
import type { AccountControls } from './account-controls.ts';
import { handCreditsToAgent, linkedKeyAccount, removeCreditsKey, saveCreditsKey } from './plan-credits-key.ts';

export function PlanCreditsKeyBox({ account, disabled, run }: AccountControls) {
  const [typed, setTyped] = useState('');
  const [replacing, setReplacing] = useState(false);
  const key = linkedKeyAccount(account);
  const rejected = key?.state === 'needs_login';
  const monthly = hasMonthlyCredits(account);
  const usualHint = monthly
    ? "An API key spends this plan's monthly credits before any paid key"
    : 'An API key beside this plan, billed per use';
  const button = (label: string, action: () => unknown, off = false) => (
    <Button disabled={disabled || off} onClick={() => run(action)}>
      {label}
    </Button>
  );

  function closeField(): void {
    setTyped('');
    setReplacing(false);
  }

  function save(): Promise<void> {
    closeField();
    return saveCreditsKey(account, typed.trim());
  }

  return (
    <div class="stack credits-key">
      <div>
        {monthly ? 'Monthly API credits' : 'API key'}
        <small>
          {rejected
            ? 'The stored key is gone from the secrets catalog or Anthropic rejected it – paste a key again, or remove it'
            : usualHint}
        </small>
      </div>
      <div class="line wrap">
        {key && !rejected && !replacing ? (
          button('Replace', () => setReplacing(true))
        ) : (
          <>
            <TextInput
              type="password"
              aria-label={`API key for ${account.label}`}
              placeholder="sk-ant-…"
              value={typed}
              onChange={setTyped}
            />
            {button('Save', save, !typed.trim())}
            {button('Let the AI set it up', () => handCreditsToAgent(account))}
            {replacing && button('Cancel', closeField)}
          </>
        )}
        {key && !replacing && button('Remove', () => removeCreditsKey(account, key))}
      </div>
    </div>
  );
}
