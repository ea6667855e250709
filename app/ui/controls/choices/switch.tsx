import './switch.css';

interface SwitchProps {
  label: string;
  title?: string;
  checked: boolean;
  onChange(checked: boolean): void;
  disabled?: boolean;
}

/** Acts at once; a `Checkbox` waits for a button. */
export function Switch({ label, title, checked, onChange, disabled }: SwitchProps) {
  return (
    <button
      type="button"
      class="switch touch-target"
      role="switch"
      aria-label={label}
      title={title}
      aria-checked={checked}
      disabled={disabled}
      onClick={() => onChange(!checked)}
    />
  );
}
