import { useLayoutEffect, useState } from 'preact/hooks';
import { compactLayout } from '../../foundation/layout.ts';
import { TextInput, type TextInputProps } from './text-field.tsx';
import { typedClock } from './typed-clock.ts';

/**
 * A time of day, such as "08:00"; empty while it is none. A PC's browser would show its own field as "08:00 AM" in some
 * languages, where all else here has 24 hours. On a phone that field brings the wheels.
 */
export function TimeInput({ value, onChange, ...input }: Omit<TextInputProps, 'type'>) {
  const [text, setText] = useState(value);
  useLayoutEffect(() => {
    if (value !== (typedClock(text) ?? '')) setText(value);
  }, [value]);
  if (compactLayout.value) return <TextInput {...input} type="time" value={value} onChange={onChange} />;
  return (
    <TextInput
      maxLength={5}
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
