import type { Account } from '../../../../../common/records/account.ts';
import { Switch } from '../../../controls/choices/switch.tsx';
import type { RunAction } from '../../../controls/hooks/use-busy-action.ts';
import { changeAccount } from '../accounts/account-actions.ts';

/** The parts of an account's row share one busy flag. */
export interface AccountControls {
  account: Account;
  disabled: boolean;
  run: RunAction;
}

interface SwitchLineProps {
  text: string;
  /** The accessible name, when the text is not enough. */
  label?: string;
  hint?: string;
  checked: boolean;
  disabled: boolean;
  onChange(checked: boolean): void;
}

export function SwitchLine({ text, label = text, hint, ...control }: SwitchLineProps) {
  return (
    <div class="line account-switch">
      <span class="grow">
        {text}
        {hint && <small>{hint}</small>}
      </span>
      <Switch label={label} {...control} />
    </div>
  );
}

type AccountSwitchProps = AccountControls &
  Pick<SwitchLineProps, 'text' | 'label' | 'hint'> & { setting: 'credits' | 'extraUsage' | 'planVoice' };

export function AccountSwitch({ account, run, setting, ...line }: AccountSwitchProps) {
  const onChange = (on: boolean) => run(() => changeAccount(account, { [setting]: on }));
  return <SwitchLine {...line} checked={account[setting] === true} onChange={onChange} />;
}
