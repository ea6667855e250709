import { Icon } from '../icon.tsx';
import './segmented.css';
import { type Choice, chooseByArrow, tabStop } from './arrow-choice.ts';

interface SegmentedProps<Value extends string> {
  label: string;
  value: Value | undefined;
  options: readonly Choice<Value>[];
  onChange(value: Value): void;
  disabled?: boolean;
}

/** Two to four short values; more, or long ones, go into a `Select`. */
export function Segmented<Value extends string>({ label, value, options, onChange, disabled }: SegmentedProps<Value>) {
  const stop = tabStop(options, value);
  return (
    <div class="segmented" role="radiogroup" aria-label={label} aria-disabled={disabled} onKeyDown={chooseByArrow}>
      {options.map((option) => (
        // biome-ignore lint/a11y/useSemanticElements: an input cannot hold its own words.
        <button
          key={option.value}
          type="button"
          class="touch-target"
          role="radio"
          aria-checked={option.value === value}
          tabIndex={option.value === stop ? 0 : -1}
          disabled={disabled || option.disabled}
          onClick={() => option.value !== value && onChange(option.value)}
        >
          {option.icon ? <Icon name={option.icon} size={16} title={option.label} /> : option.label}
        </button>
      ))}
    </div>
  );
}
