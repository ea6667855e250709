/** Puts a text into a field in one go and without the keyboard, which another frame could take away meanwhile. */
export function enterText(element: Element | null, text: string): boolean {
  if (!(element instanceof HTMLElement)) return false;
  element.focus();
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) element.select();
  else getSelection()?.selectAllChildren(element);
  return document.execCommand('insertText', false, text);
}
