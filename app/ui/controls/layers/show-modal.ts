import { noteFloating } from './floating.ts';

/** What was opened behind a dialog, and takes the focus once that is closed. */
let opened: HTMLElement | undefined;

/** For a field of a view that the person has just opened. While a dialog shows, nothing behind it takes the focus. */
export function focusOpened(field: HTMLElement): void {
  field.focus();
  opened = field.matches(':focus') ? undefined : field;
}

/**
 * Shows a modal dialog until the returned function is called. That gives the focus to what was opened meanwhile, or else back to
 * where it was.
 */
export function showModal(dialog: HTMLDialogElement): () => void {
  opened = undefined;
  const restoreCaret = keepCaret();
  dialog.showModal();
  const stopFloating = noteFloating(dialog);
  return () => {
    stopFloating();
    dialog.close();
    if (opened?.isConnected) focusOpened(opened);
    else restoreCaret?.();
  };
}

/**
 * Chromium gives a field its focus back, but leaves the caret where the mouse was pressed: typed text would be lost. Once it has
 * the focus, it says for a moment that its caret is at the beginning.
 */
function keepCaret(): (() => void) | undefined {
  const field = document.activeElement;
  if (!(field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement)) return undefined;
  const { value, selectionStart, selectionEnd } = field;
  // Some kinds of input have no selection to set.
  if (selectionStart === null) return undefined;
  // After Escape the person may type on before the page has heard that the dialog is closed.
  let isTypedIn = false;
  field.addEventListener('input', () => (isTypedIn = true), { once: true });
  return () => {
    if (isTypedIn || document.activeElement !== field) return;
    if (field.value === value) field.setSelectionRange(selectionStart, selectionEnd);
    else field.setSelectionRange(field.value.length, field.value.length);
  };
}
