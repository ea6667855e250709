import { useState } from 'preact/hooks';
import { TextInput, type TextInputProps } from './text-field.tsx';

interface SettingsInputProps extends Pick<TextInputProps, 'value' | 'type' | 'class' | 'placeholder' | 'disabled'> {
  label: string;
  onCommit(value: string): unknown;
}

/** Commits when the person leaves it or presses Enter. What changes elsewhere meanwhile replaces nothing that they type. */
export function SettingsInput({ value, label, onCommit, ...input }: SettingsInputProps) {
  const [typed, setTyped] = useState<string>();

  /** What was refused gives way to what holds. */
  async function commit(): Promise<void> {
    if (typed !== undefined && typed !== value) await onCommit(typed);
    setTyped((now) => (now === typed ? undefined : now));
  }

  return (
    <TextInput
      {...input}
      aria-label={label}
      value={typed ?? value}
      onChange={setTyped}
      onBlur={commit}
      onKeyDown={leaveOnEnter}
    />
  );
}

export function leaveOnEnter(event: KeyboardEvent & { currentTarget: HTMLElement }): void {
  if (event.key === 'Enter') event.currentTarget.blur();
}
