import type { ReadonlySignal } from '@preact/signals';
import type { ComponentProps } from 'preact';
import { useLayoutEffect, useRef } from 'preact/hooks';
import { focusOpened } from '../../controls/layers/show-modal.ts';

interface PaneEditorProps extends Omit<ComponentProps<'textarea'>, 'value' | 'ref'> {
  text: ReadonlySignal<string>;
  onEdit(text: string): void;
  /** The person has just opened it to write. */
  takesFocus?: boolean;
}

/** The field follows the text without waiting for a render, so that no key lands on a text that was replaced. */
export function PaneEditor({ text, onEdit, takesFocus, ...rest }: PaneEditorProps) {
  const field = useRef<HTMLTextAreaElement>(null);
  useLayoutEffect(() => text.subscribe((value) => field.current && syncFieldValue(field.current, value)), [text]);
  useLayoutEffect(() => void (takesFocus && field.current && focusOpened(field.current)), [takesFocus]);
  return <textarea ref={field} onInput={(event) => onEdit(event.currentTarget.value)} {...rest} />;
}

/** The cursor and the scroll position stay where they are. */
function syncFieldValue(field: HTMLTextAreaElement, text: string): void {
  if (field.value === text) return;
  const { selectionStart, selectionEnd, scrollTop } = field;
  field.value = text;
  field.setSelectionRange(Math.min(selectionStart, text.length), Math.min(selectionEnd, text.length));
  field.scrollTop = scrollTop;
}

export function onSaveKey(save: () => unknown): (event: KeyboardEvent) => void {
  return (event) => {
    if (!(event.ctrlKey || event.metaKey) || event.shiftKey || event.altKey || event.key.toLowerCase() !== 's') return;
    event.preventDefault();
    save();
  };
}
