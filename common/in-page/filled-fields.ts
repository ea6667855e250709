import type { FilledField } from '../browser/element-facts.ts';
import type { editorIn } from './editor-frame.ts';
import type { elementName } from './element-name.ts';

/** Fields for card data. */
export const cardField = [
  '[autocomplete*="cc-" i]',
  ...['cardnumber', 'card_number', 'card-number', 'ccnum', 'cvc', 'cvv'].flatMap((word) => [
    `input[name*="${word}" i]`,
    `input[id*="${word}" i]`,
  ]),
].join(', ');

/** Whom a mail is for, where a page makes a badge of each address and keeps none in a field. */
export function addressBadges(part: Element): FilledField[] {
  const attributes = ['email', 'data-hovercard-id', 'data-email', 'title', 'aria-label'];
  const isAddress = /[^\s@<>,;"']+@[^\s@<>,;"']+\.\p{L}{2,}/gu;
  const badges = [...part.querySelectorAll(attributes.map((name) => `[${name}*="@"]`).join(', '))];
  const found = badges.flatMap(
    (badge) =>
      attributes
        .map((name) => badge.getAttribute(name)?.slice(0, 500) ?? '')
        .join(' ')
        .match(isAddress) ?? [],
  );
  const value = [...new Set(found)].slice(0, 100).join(', ');
  return value ? [{ label: 'Addresses', value }] : [];
}

interface FieldParts {
  nameOf: typeof elementName;
  editorIn: typeof editorIn;
  cardField: string;
  /** `message`: the source of a pattern for the names of fields that take one. */
  rules: { message: string };
}

/**
 * What stands in the fields of a part of a page, but for secrets: whom it goes to, how much, and what is written. A text in a
 * box that floats over the page, such as a chat with the shop, does not go out by a button beside that box.
 */
export function filledFields(
  part: Element,
  button: Element,
  { nameOf, editorIn, cardField: secret, rules }: FieldParts,
): FilledField[] {
  const mostLetters = 200_000;
  const isEditable = (element: Element | null) => element instanceof HTMLElement && element.isContentEditable;
  const unsaid =
    '[type=hidden], [type=submit], [type=button], [type=image], [type=reset], [type=password], ' +
    `[autocomplete=one-time-code], ${secret}`;

  const standsIn = (field: Element): string => {
    if (field instanceof HTMLSelectElement) return [...field.selectedOptions].map(({ label }) => label).join(', ');
    if (field instanceof HTMLInputElement) {
      if (field.type === 'file') return [...(field.files ?? [])].map(({ name }) => name).join(', ');
      if (field.type === 'checkbox' || field.type === 'radio') return field.checked ? '✓' : '';
    }
    const { value } = field as HTMLTextAreaElement;
    const text = editorIn(field) ?? (field as HTMLElement);
    // biome-ignore lint/performance/useDomNodeTextContent: hidden text is not sent
    return typeof value === 'string' ? value : (text.innerText ?? '');
  };
  const inside = (root: Element | ShadowRoot): Element[] =>
    [...root.querySelectorAll('*')].flatMap((one) => (one.shadowRoot ? [one, ...inside(one.shadowRoot)] : [one]));
  const withParents = (element: Element): Element[] => {
    const root = element.getRootNode();
    const parent = element.parentElement ?? (root instanceof ShadowRoot ? root.host : null);
    return parent ? [element, ...withParents(parent)] : [element];
  };
  const aroundButton = withParents(button);
  const isApart = (field: Element) =>
    withParents(field).some((box) => !aroundButton.includes(box) && getComputedStyle(box).position === 'fixed');
  const fields = 'input, select, textarea, [contenteditable], [role=textbox], iframe';
  return [part, ...inside(part)].flatMap((field) => {
    if (!field.matches(fields)) return [];
    const isInput = field.matches('input, select, textarea');
    const isText = isEditable(field) || field.matches('textarea, [role=textbox]') || editorIn(field) !== undefined;
    const takesText = isText && !field.matches('input, select');
    const isSearch = field.closest('[role=search], search') !== null;
    if ((!isInput && !takesText) || field.matches(unsaid)) return [];
    if (!isInput && isEditable(field) && isEditable(field.parentElement)) return [];
    const value = standsIn(field).trim().slice(0, mostLetters);
    const label = (nameOf(field) || field.getAttribute('name') || '').replace(/\s+/g, ' ').trim().slice(0, 100);
    const isLine = field instanceof HTMLInputElement && field.type === 'text' && !/search|such/i.test(label);
    const isLong = !isSearch && (takesText || (isLine && new RegExp(rules.message, 'u').test(label.toLowerCase())));
    const isFile = field.matches('[type=file]');
    if (value && isLong && isApart(field)) return [];
    return value ? [{ label, value, ...(isLong && { long: true }), ...(isFile && { file: true }) }] : [];
  });
}
