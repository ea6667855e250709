/** What the eye reads on an element, whatever it is called: with what its style sheet writes there and its host puts in. */
export function shownWords(element: Element): string {
  const most = 400;
  const fields = 'input:not([type=submit], [type=button], [type=reset]), select, textarea';
  let text = '';
  const isSeen = (node: Text) => {
    const range = document.createRange();
    range.selectNodeContents(node);
    const isDrawn = [...range.getClientRects()].some(({ width, height }) => width * height > 0);
    const holder = node.parentElement ?? (node.getRootNode() as ShadowRoot).host;
    return isDrawn && getComputedStyle(holder).visibility === 'visible';
  };
  const read = (node: Node): void => {
    if (text.length > most) return;
    // Nobody sees a soft hyphen or a letter without width, and they would part the words.
    if (node instanceof Text && isSeen(node)) text += node.data.replace(/\p{Cf}/gu, '').replace(/\s+/g, ' ');
    // What somebody writes there is no label, and may be a secret.
    if (!(node instanceof Element) || node.matches(fields)) return;
    const { display } = getComputedStyle(node);
    if (display === 'none') return;
    const styled = (where: string) => /^"(.*)"$/.exec(getComputedStyle(node, where).content)?.[1] ?? '';
    const isBlock = !/^(inline|contents)/.test(display);
    const part = () => {
      if (isBlock && !text.endsWith(' ')) text += ' ';
    };
    const given = node instanceof HTMLSlotElement ? node.assignedNodes({ flatten: true }) : [];
    part();
    text += styled('::before');
    if (node instanceof HTMLInputElement) text += node.value;
    for (const child of given.length > 0 ? given : (node.shadowRoot ?? node).childNodes) read(child);
    text += styled('::after');
    part();
  };
  read(element);
  return text;
}
