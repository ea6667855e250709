import './check.css';
import './option.css';
import type { ComponentChildren } from 'preact';
import { classes } from '../classes.ts';

interface CheckProps {
  checked: boolean;
  onChange(checked: boolean): void;
  disabled?: boolean;
}

interface OptionProps extends CheckProps {
  label: ComponentChildren;
  hint?: ComponentChildren;
}

/** The bare box, for a row that brings its own words. */
export function Check({ label, round, checked, onChange, disabled }: CheckProps & { label?: string; round?: boolean }) {
  return (
    <input
      type="checkbox"
      class={classes('check touch-target', round && 'round')}
      aria-label={label}
      checked={checked}
      disabled={disabled}
      onChange={(event) => onChange(event.currentTarget.checked)}
    />
  );
}

export function Checkbox({ label, hint, ...check }: OptionProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: `Check` is the input.
    <label class="option">
      <Check {...check} />
      <span class="grow">
        {label}
        {hint && <small>{hint}</small>}
      </span>
    </label>
  );
}

/** A choice that needs a sentence. Rows of one `name` are a group, and stand in an element with the role "radiogroup". */
export function RadioRow({ name, label, hint, checked, onChange, disabled }: OptionProps & { name: string }) {
  return (
    <label class="option boxed">
      <input
        type="radio"
        class="check"
        name={name}
        checked={checked}
        disabled={disabled}
        onChange={() => onChange(true)}
      />
      <span class="grow">
        <b>{label}</b>
        {hint && <small>{hint}</small>}
      </span>
    </label>
  );
}
