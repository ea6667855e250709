interface Click {
  /** From the element's corner, or with `inView` from that of the window; else it is clicked in its middle. */
  at?: { x: number; y: number };
  inView?: true;
}

/**
 * What a click on an element would press, and the point of the window where: the control that lies there, since a box may
 * hold any button. Without one, the control around the element, or the element itself.
 */
export function clickedElement(element: Element, { at, inView }: Click): { element: Element; x: number; y: number } {
  const control =
    'button, a[href], input, select, textarea, summary, iframe, frame, object, embed, [role=button], [role=link], ' +
    '[role=menuitem], [role=tab]';
  const pointNow = () => {
    if (at && inView) return at;
    const boxes = [...element.getClientRects()];
    const { left, top, right, bottom } =
      boxes.find((box) => box.width * box.height > 0.99) ?? element.getBoundingClientRect();
    if (at) return { x: left + at.x, y: top + at.y };
    const middle = (from: number, to: number, most: number) => (Math.max(from, 0) + Math.min(to, most)) / 2;
    return { x: middle(left, right, innerWidth), y: middle(top, bottom, innerHeight) };
  };
  const away = pointNow();
  if (away.x < 0 || away.y < 0 || away.x >= innerWidth || away.y >= innerHeight) {
    scrollBy({ left: away.x - innerWidth / 2, top: away.y - innerHeight / 2, behavior: 'instant' });
  }
  const { x, y } = pointNow();
  let hit = document.elementFromPoint(x, y);
  for (let inner = hit; inner; ) {
    hit = inner;
    const deeper: Element | null = inner.shadowRoot?.elementFromPoint(x, y) ?? null;
    inner = deeper === inner ? null : deeper;
  }

  const parentOf = (node: Element) => {
    const root = node.getRootNode();
    return node.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
  };
  const isPressed = (node: Element) => node.matches(control) || (node instanceof HTMLLabelElement && node.control);
  /** A click on a label is one on what it names. */
  const named = (node: Element) => (node instanceof HTMLLabelElement && node.control) || node;
  // A click on the picture or heading in a button presses the button.
  let around: Element | null = element;
  while (around && !isPressed(around)) around = parentOf(around);
  const outermost = around ?? element;
  let pressed: Element | undefined;
  for (let inner = hit; inner; inner = parentOf(inner)) {
    if (!pressed && isPressed(inner)) pressed = inner;
    if (inner === outermost) return { element: named(pressed ?? outermost), x, y };
  }
  return { element: named(outermost), x, y };
}
