import type { elementName } from '../../../common/in-page/element-name.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';

/** What a press at this point would hit in place of the element; nothing when it reaches it. Runs in the page. */
export function coverOf(element: Element | null, { x, y }: Point, nameOf: typeof elementName): string | undefined {
  const parentOf = (node: Element) => {
    const root = node.getRootNode();
    return node.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
  };
  let hit = document.elementFromPoint(x, y);
  for (let inner = hit; inner; ) {
    hit = inner;
    const deeper: Element | null = inner.shadowRoot?.elementFromPoint(x, y) ?? null;
    inner = deeper === inner ? null : deeper;
  }
  if (!element || !hit) return 'the edge of the page';
  // A press on the picture in a button presses the button.
  const pressed =
    element.closest('a[href], button, summary, label, [role=button], [role=link], [role=menuitem]') ?? element;
  for (let at: Element | null = hit; at; at = parentOf(at)) {
    if (at === pressed || (at instanceof HTMLLabelElement && at.control === element)) return undefined;
  }
  // What lets the pointer through, or is drawn by the element around it, is pressed there.
  if (hit.contains(element) && (element.matches('option') || getComputedStyle(element).pointerEvents === 'none')) {
    return undefined;
  }
  const around = hit.closest('dialog, [role=dialog], [role=alertdialog], [aria-label], button, a') ?? hit;
  const words = nameOf(around).replace(/\s+/g, ' ').trim().slice(0, 60);
  return words ? JSON.stringify(words) : `<${around.tagName.toLowerCase()}>`;
}
