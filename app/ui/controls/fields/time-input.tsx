import { useLayoutEffect, useState } from 'preact/hooks';
import { TextInput, type TextInputProps } from './text-field.tsx';
import { typedClock } from './typed-clock.ts';

/**
 * A time of day, such as "08:00"; empty while it is none. A browser's own field would say "08:00 AM" in some languages,
 * where all else here has 24 hours.
 */
export function TimeInput({ value, onChange, ...input }: Omit<TextInputProps, 'type'>) {
  const [text, setText] = useState(value);
  useLayoutEffect(() => {
    if (value !== (typedClock(text) ?? '')) setText(value);
  }, [value]);
  return (
    <TextInput
      placeholder="08:00"
      {...input}
      class="clock"
      value={text}
      onChange={(typed) => {
        setText(typed);
        onChange(typedClock(typed) ?? '');
      }}
      onBlur={() => setText(typedClock(text) ?? text)}
    />
  );
}
