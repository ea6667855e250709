import { noteFloating } from './floating.ts';

/** Shows a modal dialog until the returned function is called. That gives the focus back to where it was. */
export function showModal(dialog: HTMLDialogElement): () => void {
  dialog.showModal();
  const stopFloating = noteFloating(dialog);
  return () => {
    stopFloating();
    dialog.close();
    restoreCaret();
  };
}

/** Chromium gives a field its focus back, but leaves the caret where the mouse was pressed: typed text would be lost. */
function restoreCaret(): void {
  const field = document.activeElement;
  if (!(field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement)) return;
  // Some kinds of input have no selection to set.
  if (field.selectionStart !== null) field.setSelectionRange(field.selectionStart, field.selectionEnd);
}
