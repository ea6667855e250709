/** What browsers call each key that a keyboard's own menu has taken. Safari sends the Enter that ends a word with it alone. */
const takenKey = 229;

/**
 * While somebody composes a word, as in Japanese, the keys are for the menu that offers its signs, and Enter only confirms
 * it. So nothing in this page hears them but who listens at the window itself.
 */
export function keepComposedKeys(): void {
  const keep = (event: KeyboardEvent) => {
    if (event.isComposing || event.keyCode === takenKey) event.stopPropagation();
  };
  addEventListener('keydown', keep, { capture: true });
}
