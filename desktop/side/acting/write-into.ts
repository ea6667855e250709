import type { hasKeyboard } from '../../../common/in-page/has-keyboard.ts';

interface Writing {
  text: string;
  /** In place of what stands there; else where the caret is. */
  replaces: boolean;
  hasKeyboard: typeof hasKeyboard;
}

/**
 * Writes into a field in one go: nobody can take its keyboard away meanwhile. "rich": it is no plain field, and an editor
 * follows only what comes by the keyboard. "refused": it takes no such text, as a field for numbers. "lost": the page passed the keyboard on. Runs in the page.
 */
export function writeInto(
  field: Element | null,
  { text, replaces, hasKeyboard: has }: Writing,
): 'written' | 'refused' | 'rich' | 'lost' {
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return 'rich';
  field.focus();
  if (!has(field)) return 'lost';
  if (replaces) field.select();
  document.execCommand('insertText', false, text);
  return text && !field.value ? 'refused' : 'written';
}
