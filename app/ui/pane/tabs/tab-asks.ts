// What a key or a menu asks of the toolbar. It may be asked before the toolbar is there.
import { signal } from '@preact/signals';

/** The space whose address or path field is to take the focus; the field clears it. */
export const addressAsk = signal<string | null>(null);

/** The chat whose notes are to take the focus, once they are there; their field clears it. */
export const notesAsk = signal<string | null>(null);

/** The space whose browser menu is to open one of its further menus; it clears this. */
export const menuAsk = signal<{ space: string; menu: 'History' | 'Fill login' } | null>(null);

/** The tab that has its find bar open. Each request is a new object, and takes the focus there. */
export const findRequest = signal<{ tab: string } | null>(null);

export function closeFind(): void {
  findRequest.value = null;
}
