/** Not every browser has it, nor do the types know it yet. */
interface TextContext extends EventTarget {
  readonly text: string;
  updateText(start: number, end: number, text: string): void;
  updateSelection(start: number, end: number): void;
  updateControlBounds(bounds: DOMRect): void;
  updateSelectionBounds(bounds: DOMRect): void;
}

declare const EditContext: (new () => TextContext) | undefined;

/**
 * Lets the keyboard put together what one key alone does not give: an accent with its letter, or a word of an input
 * method. Without it, a picture is no place to write, and gets their keys one by one. Gives the function that ends it.
 */
export function hearComposedText(surface: HTMLElement, type: (text: string) => void): () => void {
  if (typeof EditContext === 'undefined') return () => {};
  const context = new EditContext();
  let isComposing = false;
  const take = () => {
    const { text } = context;
    if (isComposing || !text) return;
    context.updateText(0, text.length, '');
    context.updateSelection(0, 0);
    type(text);
  };
  context.addEventListener('compositionstart', () => {
    isComposing = true;
    // The words to choose from stand there.
    const { left, bottom } = surface.getBoundingClientRect();
    context.updateControlBounds(surface.getBoundingClientRect());
    context.updateSelectionBounds(new DOMRect(left, bottom, 1, 1));
  });
  context.addEventListener('compositionend', () => {
    isComposing = false;
    take();
  });
  context.addEventListener('textupdate', take);
  const editable = surface as HTMLElement & { editContext: TextContext | null };
  editable.editContext = context;
  return () => void (editable.editContext = null);
}
