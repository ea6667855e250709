import './tabs.css';
import { type Choice, chooseByArrow, tabStop } from './arrow-choice.ts';

interface TabsProps<Value extends string> {
  label: string;
  value: Value;
  options: readonly Choice<Value>[];
  onChange(value: Value): void;
  /** The id of the element that shows the chosen tab. */
  controls?: string;
}

export function Tabs<Value extends string>({ label, value, options, onChange, controls }: TabsProps<Value>) {
  const stop = tabStop(options, value);
  return (
    <div class="tabs" role="tablist" aria-label={label} onKeyDown={chooseByArrow}>
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          class="touch-target"
          role="tab"
          aria-selected={option.value === value}
          aria-controls={controls}
          tabIndex={option.value === stop ? 0 : -1}
          disabled={option.disabled}
          onClick={() => onChange(option.value)}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
