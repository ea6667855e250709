import './px-stepper.css';
import { useLayoutEffect, useState } from 'preact/hooks';
import { IconButton } from '../button.tsx';
import { leaveOnEnter } from './settings-input.tsx';

interface PxStepperProps {
  label: string;
  value: number;
  min: number;
  max: number;
  unit?: string;
  /** Gives the number that holds now. */
  onCommit(wanted: number): number;
}

export function PxStepper({ label, value, min, max, unit = 'px', onCommit }: PxStepperProps) {
  const [text, setText] = useState(String(value));
  useLayoutEffect(() => setText(String(value)), [value]);
  const commit = (wanted: number) => setText(String(Number.isFinite(wanted) ? onCommit(wanted) : value));
  return (
    <fieldset class="stepper" aria-label={label}>
      <IconButton
        icon="minus"
        size="small"
        label={`${label} smaller`}
        disabled={value <= min}
        onClick={() => commit(value - 1)}
      />
      <input
        type="number"
        inputMode="numeric"
        aria-label={label}
        title={`${min}–${max} ${unit}`.trim()}
        min={min}
        max={max}
        step={1}
        value={text}
        onInput={(event) => setText(event.currentTarget.value)}
        onBlur={() => commit(Number.parseFloat(text.replace(',', '.')))}
        onKeyDown={leaveOnEnter}
      />
      {unit && <span>{unit}</span>}
      <IconButton
        icon="plus"
        size="small"
        label={`${label} larger`}
        disabled={value >= max}
        onClick={() => commit(value + 1)}
      />
    </fieldset>
  );
}
