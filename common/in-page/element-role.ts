import type { editorIn } from './editor-frame.ts';

/** What an element is to those who use it; empty for a mere box. */
export function elementRole(element: Element, findEditor: typeof editorIn): string {
  // Whatever it says of itself, nothing here knows what a click in it does.
  if (element.matches('iframe, frame, object, embed')) return findEditor(element) ? 'textbox' : 'iframe';
  const said = element.getAttribute('role')?.trim().split(/\s+/)[0];
  if (said) return said;
  if (element instanceof HTMLInputElement) {
    const byType: Record<string, string> = {
      hidden: '',
      checkbox: 'checkbox',
      radio: 'radio',
      button: 'button',
      submit: 'button',
      reset: 'button',
      image: 'button',
      range: 'slider',
      search: 'searchbox',
      number: 'spinbutton',
    };
    return byType[element.type] ?? 'textbox';
  }
  // One that leads nowhere is pressed for what the page makes of it.
  if (element.matches('a[href="#"], a[href^="javascript:" i]')) return 'button';
  if (element.matches('a')) return element.hasAttribute('href') ? 'link' : '';
  const byTag: Record<string, string> = {
    BUTTON: 'button',
    SUMMARY: 'button',
    SELECT: 'combobox',
    TEXTAREA: 'textbox',
    IMG: 'img',
    OPTION: 'option',
    BODY: 'document',
  };
  const isEditable = element instanceof HTMLElement && element.isContentEditable;
  return byTag[element.tagName] ?? (/^H[1-6]$/.test(element.tagName) ? 'heading' : isEditable ? 'textbox' : '');
}
