import { useLayoutEffect, useState } from 'preact/hooks';
import { useLatest } from '../hooks/use-latest.ts';
import { TextInput, type TextInputProps } from './text-field.tsx';

interface SettingsInputProps
  extends Pick<TextInputProps, 'value' | 'type' | 'class' | 'placeholder' | 'maxLength' | 'disabled'> {
  label: string;
  onCommit(value: string): unknown;
}

/** Commits when the person leaves it or presses Enter. */
export function SettingsInput({ value, label, onCommit, ...input }: SettingsInputProps) {
  const [text, setText] = useState(value);
  const held = useLatest(value);
  useLayoutEffect(() => setText(value), [value]);

  /** What was refused gives way to what holds. */
  async function commit(): Promise<void> {
    if (text === value) return;
    await onCommit(text);
    setText(held.current);
  }

  return (
    <TextInput {...input} aria-label={label} value={text} onChange={setText} onBlur={commit} onKeyDown={leaveOnEnter} />
  );
}

export function leaveOnEnter(event: KeyboardEvent & { currentTarget: HTMLElement }): void {
  if (event.key === 'Enter' && !event.isComposing) event.currentTarget.blur();
}
