import { useLayoutEffect, useState } from 'preact/hooks';
import { TextInput, type TextInputProps } from './text-field.tsx';

interface SettingsInputProps extends Pick<TextInputProps, 'value' | 'type' | 'placeholder' | 'maxLength' | 'disabled'> {
  label: string;
  wide?: boolean;
  onCommit(value: string): void;
}

/** Commits when the person leaves it or presses Enter. */
export function SettingsInput({ value, label, wide, onCommit, ...input }: SettingsInputProps) {
  const [text, setText] = useState(value);
  useLayoutEffect(() => setText(value), [value]);
  return (
    <TextInput
      {...input}
      class={wide ? 'wide' : undefined}
      aria-label={label}
      value={text}
      onChange={setText}
      onBlur={() => text !== value && onCommit(text)}
      onKeyDown={leaveOnEnter}
    />
  );
}

export function leaveOnEnter(event: KeyboardEvent & { currentTarget: HTMLElement }): void {
  if (event.key === 'Enter' && !event.isComposing) event.currentTarget.blur();
}
