/**
 * Types a text into a field in place of what stands there, letter by letter: some pages take a code that way, and go on to
 * the next field themselves. It ends with the field's document, where the keys of a driver would go on into the next one.
 */
export async function typeText(element: Element | null, text: string, follows: boolean): Promise<boolean> {
  if (!(element instanceof HTMLElement)) return false;
  const pause = () => new Promise((resolve) => setTimeout(resolve, 15));
  const focused = () => {
    let at = document.activeElement;
    while (at?.shadowRoot?.activeElement) at = at.shadowRoot.activeElement;
    return at;
  };
  element.focus();
  if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) element.select();
  else getSelection()?.selectAllChildren(element);
  for (const letter of text) {
    if (!follows && focused() !== element) element.focus();
    const at = focused();
    if (!at || at.matches('iframe, frame, object, embed, body') || (!follows && at !== element)) return false;
    const key = { key: letter, bubbles: true, composed: true, cancelable: true };
    at.dispatchEvent(new KeyboardEvent('keydown', key));
    if (!document.execCommand('insertText', false, letter)) return false;
    at.dispatchEvent(new KeyboardEvent('keyup', key));
    await pause();
  }
  return true;
}
