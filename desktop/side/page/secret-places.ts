import type { SecretFieldParts } from '../../../common/in-page/secret-fields.ts';
import type { boxesOf } from './boxes-of.ts';

/** Where a picture of a document has to be black. */
export interface SecretPlaces {
  /** Left, top, right, bottom, in points of the frame. */
  boxes: number[][];
  /** The boxes of each frame in the document. */
  frames: number[][][];
}

export interface JudgedField {
  isSecret: boolean;
  /** What stands there, where nobody may read it anywhere. */
  value?: string;
}

/** Whatever holds a text that somebody wrote or chose. */
export const writtenFields =
  'input, textarea, select, [contenteditable], [role=textbox], [role=searchbox], [role=combobox], [role=spinbutton]';

/**
 * Knows what nobody may see in a document: fields that are secret or once were ("Show password"), and whatever repeats
 * what stood in one. Runs in the page.
 */
export function secretPlaces(parts: SecretFieldParts, written: string, boxes: typeof boxesOf) {
  const { isPageField, isSecretField, mayBeSecret, pageRoots, pageParts, textsOf, rules } = parts;
  const framed = 'iframe, frame, object, embed';
  const mostRemembered = 50;
  const leastRemembered = 4;
  const longest = 2000;
  const longValue = 8;
  const were = new WeakSet<Element>();
  const stood = new Set<string>();
  /** In components that no script sees into. */
  const unseen = new Set<Element>();

  const textOf = (element: Element) => (isPageField(element) ? element.value : (element.textContent ?? '')).trim();
  const keep = (text: string) => {
    if (text.length < leastRemembered || text.length > longest) return;
    stood.delete(text);
    stood.add(text);
    const [oldest = ''] = stood;
    if (stood.size > mostRemembered) stood.delete(oldest);
  };
  const remember = (element: Element) => {
    were.add(element);
    keep(textOf(element));
  };
  /** A short value stands in many words. */
  const repeats = (text: string) =>
    [...stood].some((value) => (value.length < longValue ? text.trim() === value : text.includes(value)));

  const judge = (element: Element | null): JudgedField => {
    if (!(element instanceof HTMLElement)) return { isSecret: false };
    if (were.has(element) || isSecretField(element, rules)) {
      remember(element);
      return { isSecret: true, value: textOf(element) };
    }
    // Of a whole text that somebody writes, only the very words are hidden.
    const shown = isPageField(element) ? [element.value, element.getAttribute('placeholder') ?? ''] : [];
    return { isSecret: mayBeSecret(element, rules) || shown.some(repeats) };
  };
  const fields = (roots: (Document | ShadowRoot)[]) => {
    for (const one of unseen) if (!one.isConnected) unseen.delete(one);
    return [...new Set([...roots.flatMap((root) => [...root.querySelectorAll(written)]), ...unseen])];
  };
  const pageFields = () => fields(pageRoots(document)).filter(isPageField);
  // A page that shows a password turns its field into another one.
  new MutationObserver((changes) => {
    for (const { target, oldValue } of changes) if (oldValue?.toLowerCase() === 'password') were.add(target as Element);
  }).observe(document, { subtree: true, attributeFilter: ['type'], attributeOldValue: true });

  return {
    judge,
    /** What stands there now or later is a secret, whatever the page says of it. */
    cover: remember,
    /** How many fields scripts see here. */
    count: () => fields(pageRoots(document)).length,
    addUnseen(field: Element | null) {
      if (field?.ownerDocument !== document) return false;
      unseen.add(field);
      return true;
    },
    values(): string[] {
      const found = fields(pageRoots(document)).map((field) => judge(field).value ?? '');
      return [...new Set(found.filter(Boolean))].slice(0, 256);
    },
    texts: () => textsOf(pageParts(pageFields(), pageRoots(document))),
    /** `known`: what stood in fields of the site before this document. `masked`: those of its texts that hold a secret. */
    places(known: readonly string[], masked: readonly string[]): SecretPlaces {
      for (const value of known.slice(-mostRemembered)) keep(value.trim());
      const roots = pageRoots(document);
      const covered: (Element | Range)[] = fields(roots).filter((field) => judge(field).isSecret);
      const shown = stood.size > 0 || masked.length > 0 ? pageParts(pageFields(), roots) : [];
      for (const { node, text } of shown) {
        const isMasked = masked.includes(text);
        if (isPageField(node)) {
          if (isMasked) covered.push(node);
        } else if (isMasked || repeats(text)) {
          const range = document.createRange();
          range.selectNodeContents(node);
          covered.push(range);
        }
      }
      const framesIn = (root: Document | ShadowRoot) => [...root.querySelectorAll<HTMLIFrameElement>(framed)];
      const pages = roots.flatMap(framesIn).filter(({ contentWindow }) => contentWindow);
      return { boxes: covered.flatMap(boxes), frames: pages.map(boxes) };
    },
  };
}
