import type { clipWords } from './clip-words.ts';

/** Names elements as developers do. Runs in the page. */
export function elementSelectors(clip: typeof clipWords) {
  const deepest = 5;
  const mostHosts = 2;
  const isSimple = (name: string) => /^[a-z_-][\w-]*$/i.test(name);
  const tagOf = (element: Element) => element.tagName.toLowerCase();
  const idOf = ({ id }: Element) => (id.length < 48 && isSimple(id) ? `#${id}` : '');
  const classesOf = (element: Element) => [...element.classList].filter((name) => name.length < 32 && isSimple(name));
  const parentOf = (element: Element): Element | null => {
    const root = element.getRootNode();
    return element.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
  };

  const short = (element: Element): string => {
    const [first] = classesOf(element);
    return tagOf(element) + (idOf(element) || (first ? `.${first}` : ''));
  };
  const partOf = (element: Element): string => {
    const id = idOf(element);
    if (id) return id;
    const classes = classesOf(element).slice(0, 2);
    const alike = [...(element.parentNode?.children ?? [])].filter(({ tagName }) => tagName === element.tagName);
    const isOne = !alike.some((one) => one !== element && classes.every((name) => one.classList.contains(name)));
    const place = isOne ? '' : `:nth-of-type(${alike.indexOf(element) + 1})`;
    return [tagOf(element), ...classes].join('.') + place;
  };
  const isUnique = (selector: string, root: Node): boolean => {
    try {
      return (root as Document).querySelectorAll(selector).length === 1;
    } catch {
      return false;
    }
  };
  const full = (element: Element, hosts = 0): string => {
    const root = element.getRootNode();
    let selector = '';
    for (let at: Element | null = element, level = 0; at && level < deepest; at = at.parentElement, level++) {
      const part = partOf(at);
      selector = selector ? `${part} > ${selector}` : part;
      if (part.startsWith('#') || isUnique(selector, root)) break;
    }
    const isInner = root instanceof ShadowRoot && hosts < mostHosts;
    return isInner ? `${full(root.host, hosts + 1)} >>> ${selector}` : selector;
  };
  /** With the element around it. */
  const near = (element: unknown): string => {
    if (!(element instanceof Element)) return '';
    const parent = parentOf(element);
    const isNamed = parent && tagOf(parent) !== 'html';
    return clip(isNamed ? `${short(parent)} > ${short(element)}` : short(element), 100);
  };
  return { short, full, near, parentOf };
}
