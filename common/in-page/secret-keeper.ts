import type { PagePart, Secrecy, SecretFieldParts } from './secret-fields.ts';

export interface JudgedField {
  isSecret: boolean;
  /** Only words say so: the person may let an agent read it. */
  byWords?: boolean;
  /** What stands there, where nobody may read it anywhere. */
  value?: string;
}

/** What stands in the secret fields of a document. */
export interface SecretFieldValues {
  /** A stored secret was entered here, or something stands in a field that is surely secret. */
  holdsSecret: boolean;
  secret: string[];
  /** Of fields that may be secret. In an outline these are masked too, elsewhere they stay readable. */
  doubtful: string[];
}

/** Whatever holds a text that somebody wrote or chose. */
export const writtenFields =
  'input, textarea, select, [contenteditable], [role=textbox], [role=searchbox], [role=combobox], [role=spinbutton]';

export type SecretKeeper = ReturnType<typeof secretKeeper>;

/**
 * Knows what nobody may see in a document: fields that are secret or once were ("Show password"), that have a stored secret,
 * and whatever repeats what stood in one. Runs in a world that the page's own scripts neither see nor change.
 */
export function secretKeeper(parts: SecretFieldParts, written: string) {
  const { isPageField, secrecyOf, mayBeSecret, pageRoots, pageParts, textsOf, rules } = parts;
  const mostRemembered = 50;
  const leastRemembered = 4;
  const longest = 2000;
  const longValue = 8;
  const mostValues = 256;
  const were = new WeakMap<Element, Secrecy>();
  /** To show one, a page changes its field, or puts another with the same name in its place. */
  const passwords = new Set<Element>();
  const stood = new Set<string>();
  /** Those with a stored secret, and what was entered. A page may copy it, or put another field in the place of this one. */
  const received = new Set<Element>();
  const entered = new Set<string>();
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
  const haveSameName = (one: Element, other: Element) =>
    ['id', 'name', 'aria-label', 'placeholder'].some((name) => {
      const own = one.getAttribute(name);
      return own && own === other.getAttribute(name);
    });
  const tookPassword = (element: Element) =>
    passwords.has(element) || [...passwords].some((one) => !one.isConnected && haveSameName(one, element));
  const holdsPassword = (element: Element) =>
    tookPassword(element) || [...passwords].some((one) => textOf(one) === textOf(element));
  /** A short value stands in many words. */
  const repeats = (text: string) =>
    [...stood].some((value) => (value.length < longValue ? text.trim() === value : text.includes(value)));

  const judge = (element: Element | null): JudgedField => {
    if (!(element instanceof HTMLElement)) return { isSecret: false };
    const value = textOf(element);
    if (element.matches('input[type=password]')) passwords.add(element);
    const hasEntered = isPageField(element) && [...entered].some((one) => value.includes(one));
    const secrecy = hasEntered ? 'use' : secrecyOf(element, rules);
    if (secrecy && were.get(element) !== 'use') were.set(element, secrecy);
    if (were.has(element)) {
      keep(value);
      return { isSecret: true, byWords: were.get(element) === 'words' && !holdsPassword(element), value };
    }
    // Of a whole text that somebody writes, only the very words are hidden.
    const shown = isPageField(element) ? [element.value, element.getAttribute('placeholder') ?? ''] : [];
    const isRepeated = shown.some(repeats);
    const byWords = !isRepeated && mayBeSecret(element, rules);
    return { isSecret: isRepeated || byWords, byWords };
  };
  const seenFields = (top: ParentNode) => pageRoots(top).flatMap((root) => [...root.querySelectorAll(written)]);
  const fields = (top: ParentNode = document) => {
    for (const one of unseen) if (!one.isConnected) unseen.delete(one);
    return [...new Set([...seenFields(top), ...unseen, ...received])];
  };
  // A page that shows a password turns its field into another one.
  new MutationObserver((changes) => {
    for (const { target, oldValue } of changes) {
      if (oldValue?.toLowerCase() !== 'password') continue;
      were.set(target as Element, 'use');
      passwords.add(target as Element);
    }
  }).observe(document, { subtree: true, attributeFilter: ['type'], attributeOldValue: true });

  const shown = (): PagePart[] => pageParts(fields().filter(isPageField), pageRoots(document));
  return {
    judge,
    /** The page may show by now what stands there. */
    tookPassword,
    /** Else nothing on the page can repeat a secret. */
    remembersAny: () => stood.size > 0,
    repeats,
    /** What stood in fields of the site before this document. */
    learn: (known: readonly string[]) => {
      for (const value of known.slice(-mostRemembered)) keep(value.trim());
    },
    /** A stored secret goes there: called before it is entered, and again when it is there. */
    cover(field: Element) {
      const text = textOf(field);
      if (received.has(field) && text.length >= leastRemembered) entered.add(text);
      received.add(field);
      were.set(field, 'use');
    },
    /** How many fields scripts see here. */
    count: () => new Set([...seenFields(document), ...unseen]).size,
    addUnseen(field: Element | null) {
      if (field?.ownerDocument !== document) return false;
      unseen.add(field);
      return true;
    },
    /** The fields into which nobody may see; with a part of the document, at least those in it. */
    secretFields: (top?: ParentNode) => fields(top).filter((field) => judge(field).isSecret),
    values(): SecretFieldValues {
      const judged = fields().map((field) => ({ ...judge(field), text: textOf(field) }));
      const some = (texts: string[]) => [...new Set(texts.filter(Boolean))].slice(0, mostValues);
      const secret = some(judged.map(({ value = '' }) => value));
      const doubtful = some(judged.map(({ isSecret, value, text }) => (isSecret && value === undefined ? text : '')));
      return { holdsSecret: received.size > 0 || secret.length > 0, secret, doubtful };
    },
    /** All that the document shows, piece by piece. */
    shown,
    texts: () => textsOf(shown()),
  };
}
