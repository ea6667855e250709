import type { MarkRange } from '../../../../common/dictation/marks.ts';
import { commonEnds } from './text-change.ts';

/** Changes a field's text as typing does: a browser mixes up what it can undo when a script sets the text. */
export function typeText(field: HTMLTextAreaElement, text: string, { start, end }: MarkRange): void {
  const { prefix, suffix } = commonEnds(field.value, text);
  field.focus({ preventScroll: true });
  field.setSelectionRange(prefix, field.value.length - suffix);
  // Below a dialog it gets no focus, and what has it is another's.
  if (document.activeElement === field)
    document.execCommand('insertText', false, text.slice(prefix, text.length - suffix));
  if (field.value !== text) field.value = text;
  field.setSelectionRange(start, end);
}
