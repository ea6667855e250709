import { Switch } from '../../../controls/choices/switch.tsx';
import { changeAccount } from '../accounts/account-actions.ts';
import type { AccountControls } from './account-controls.ts';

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
