import type { Ref } from 'preact';
import { useMemo } from 'preact/hooks';
import type { LiveInput } from '../../../../common/browser/live-input.ts';
import { useLatest } from '../../controls/hooks/use-latest.ts';
import { keyInput, textInputs } from './remote-input.ts';

/** Stands in the field, so that a keyboard on the screen has something to delete. */
const marker = '\u200b';
const sentAsKeys = [
  'Tab',
  'ArrowUp',
  'ArrowDown',
  'ArrowLeft',
  'ArrowRight',
  'Home',
  'End',
  'PageUp',
  'PageDown',
  'Delete',
];

/** What a keyboard does to the field becomes text and keys for the page. */
export function keysFieldModel(push: (input: LiveInput) => void) {
  const press = (key: string, keyCode: number) => {
    push({ kind: 'key', type: 'down', key, code: key, keyCode });
    push({ kind: 'key', type: 'up', key, code: key, keyCode });
  };
  return {
    input(value: string): void {
      const texts = textInputs(value.replaceAll(marker, ''));
      for (const text of texts) push(text);
      if (texts.length === 0 && !value.includes(marker)) press('Backspace', 8);
    },
    /** Whether the page got the key. */
    key(event: KeyboardEvent, type: 'down' | 'up'): boolean {
      if (event.key === 'Enter') {
        if (type === 'down') press('Enter', 13);
        return true;
      }
      const input = sentAsKeys.includes(event.key) ? keyInput(event, type) : undefined;
      if (input) push(input);
      return input !== undefined;
    },
  };
}

interface KeysFieldProps {
  name: string;
  field: Ref<HTMLInputElement>;
  push(input: LiveInput): void;
}

/** Nobody sees it: it opens the keyboard of a touch screen, which learns nothing from a password field. */
export function KeysField({ name, field, push }: KeysFieldProps) {
  const latestPush = useLatest(push);
  const model = useMemo(() => keysFieldModel((input) => latestPush.current(input)), [latestPush]);

  function onKey(event: KeyboardEvent & { currentTarget: HTMLInputElement }, type: 'down' | 'up'): void {
    if (event.key === 'Escape' && type === 'down') event.currentTarget.blur();
    else if (!model.key(event, type)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  return (
    <input
      ref={field}
      class="remote-keys"
      type="password"
      tabIndex={-1}
      aria-label={`Type into ${name}`}
      autocomplete="off"
      autocorrect="off"
      autocapitalize="off"
      spellcheck={false}
      enterkeyhint="go"
      onFocus={({ currentTarget }) => reset(currentTarget)}
      onInput={({ currentTarget }) => {
        model.input(currentTarget.value);
        reset(currentTarget);
      }}
      onKeyDown={(event) => onKey(event, 'down')}
      onKeyUp={(event) => onKey(event, 'up')}
    />
  );
}

function reset(field: HTMLInputElement): void {
  field.value = marker;
  field.setSelectionRange(marker.length, marker.length);
}
