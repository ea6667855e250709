import type { ElementFacts } from '../browser/element-facts.ts';
import type { PriceRules } from '../browser/price-words.ts';
import type { SecretFieldRules } from '../browser/secret-field-rules.ts';
import type { editorIn } from './editor-frame.ts';
import type { elementName } from './element-name.ts';
import type { elementRole } from './element-role.ts';
import type { addressBadges, filledFields } from './filled-fields.ts';
import type { readEffects } from './read-effects.ts';
import type { readSurroundings } from './read-surroundings.ts';
import type { shownWords } from './shown-words.ts';

/** What goes into the page beside `describeElement`. */
export interface PageParts {
  nameOf: typeof elementName;
  roleOf: typeof elementRole;
  editorIn: typeof editorIn;
  filledFields: typeof filledFields;
  addressBadges: typeof addressBadges;
  readEffects: typeof readEffects;
  readSurroundings: typeof readSurroundings;
  shownWords: typeof shownWords;
  rules: Pick<SecretFieldRules, 'paymentHosts'> & PriceRules & { message: string; code: string; password: string };
  cardField: string;
}

/**
 * What a step on an element would touch: its control, the form, dialog or composer around it, and what is written there.
 */
export function describeElement(start: Element | null, parts: PageParts): ElementFacts | null {
  const { nameOf, editorIn, rules, cardField } = parts;
  const control =
    'button, a[href], input:not([type=hidden]), select, textarea, summary, [role=button], [role=link], ' +
    '[role=menuitem], [role=tab], [role=checkbox], [role=switch], [role=textbox], [role=searchbox], [role=combobox]';

  const clip = (text: string | null | undefined, max: number) => (text ?? '').replace(/\s+/g, ' ').trim().slice(0, max);
  const isEditable = (element: Element) =>
    editorIn(element) !== undefined || (element instanceof HTMLElement && element.isContentEditable);
  const parentOf = (element: Element) =>
    element.parentElement ??
    (element.getRootNode() instanceof ShadowRoot ? (element.getRootNode() as ShadowRoot).host : null);

  const roleOf = (element: Element) => parts.roleOf(element, editorIn);
  const takesCard = (part: Document | ShadowRoot): boolean => {
    // Shops load frames that nobody sees on every page, and keep forms for later.
    const isSeen = (one: Element) => one.checkVisibility() && one.getBoundingClientRect().width > 2;
    // What was entered counts on, wherever the page puts its field away.
    const holdsCard = (one: Element) => isSeen(one) || (one instanceof HTMLInputElement && /\d{4}/.test(one.value));
    if ([...part.querySelectorAll(cardField)].some(holdsCard)) return true;
    const card =
      /(?:credit|debit)? ?card (?:number|payment|details)|payment (?:details|input|form)|security code|cvc|kartennummer/i;
    const hasFrame = [...part.querySelectorAll<HTMLIFrameElement>('iframe[src]')].some((frame) => {
      const called = `${frame.title} ${frame.name}`;
      // A wallet's button pays by itself alone.
      if (!isSeen(frame) || /button/i.test(called)) return false;
      // An address that is none stays as it was written.
      const host = URL.canParse(frame.src) ? new URL(frame.src).hostname : '';
      return card.test(called) || new RegExp(rules.paymentHosts).test(host);
    });
    return hasFrame || [...part.querySelectorAll('*')].some(({ shadowRoot }) => shadowRoot && takesCard(shadowRoot));
  };
  const isPaymentFrame = window !== window.top && new RegExp(rules.paymentHosts).test(location.hostname);

  if (!start || start.nodeType !== Node.ELEMENT_NODE) return null;
  let element: Element = start;
  if (!roleOf(start)) {
    for (let at: Element | null = start; at; at = parentOf(at)) {
      if (!at.matches(control) && !isEditable(at)) continue;
      element = at;
      break;
    }
  }

  const form = (element as HTMLInputElement).form ?? element.closest('form');
  const dialog = element.closest('[role=form], [role=dialog], [role=alertdialog], dialog');
  const scope = form ?? dialog;
  const fieldsIn = (part: Element) => {
    const found = parts.filledFields(part, element, parts);
    const isMail = found.some(({ long }) => long) && !found.some(({ value, long }) => !long && value.includes('@'));
    return isMail ? [...parts.addressBadges(part), ...found] : found;
  };
  let fields = scope ? fieldsIn(scope) : [];
  for (let at: Element | null = scope ? null : element, level = 0; at && level < 5; level++) {
    const found = fieldsIn(at);
    if (level === 0 || found.some(({ long }) => long)) fields = found;
    at = found.some(({ long }) => long) ? null : parentOf(at);
  }
  const writes = fields.some(({ long }) => long);

  const headingNear = () => {
    for (let at: Element | null = element, level = 0; at && level < 5; level++) {
      const heading = at.querySelector('h1, h2, h3, h4, [role=heading]');
      if (heading?.textContent?.trim()) return heading.textContent;
      at = parentOf(at);
    }
    return '';
  };
  const region = scope ?? element.closest('[role=region], section[aria-label]');
  const nearby = [element.getAttribute('placeholder'), region?.getAttribute('aria-label'), headingNear()]
    .map((text) => clip(text, 200))
    .filter(Boolean)
    .join(' · ');
  const submit = form?.querySelector('button:not([type]), button[type=submit], input[type=submit], input[type=image]');
  const buttonType =
    element instanceof HTMLButtonElement
      ? element.getAttribute('type') || 'submit'
      : element instanceof HTMLInputElement && /^(submit|button|image|reset|search)$/.test(element.type)
        ? element.type
        : undefined;
  const options =
    element instanceof HTMLSelectElement &&
    [...element.options].slice(0, 500).map(({ value, label }) => ({ value, label: clip(label, 200) }));

  const effects = parts.readEffects(element, form, parts);
  const language = element.closest('[lang]')?.getAttribute('lang');
  const name = clip(nameOf(element), 200);
  // "Show password" may put another field in the place of the one that hid it.
  const names = [name, ...['id', 'name', 'autocomplete'].map((one) => element.getAttribute(one))].join(' ');
  const showsPassword =
    element.matches('input:is(:not([type]), [type=text])') && new RegExp(rules.password, 'iu').test(names);
  // A field of any type can draw dots in place of letters.
  const hidesText = /disc|circle|square/.test(getComputedStyle(element).getPropertyValue('-webkit-text-security'));
  const takesPassword =
    (element.matches('input[type=password]') || hidesText || showsPassword) &&
    !element.matches(cardField) &&
    effects.code !== 'own';
  // A button gets each click on what lies in it.
  const pressed = element.matches('body') || isEditable(element) ? null : (element.closest('button') ?? element);
  const shown = pressed && clip(parts.shownWords(pressed), 200);
  const leads = element.matches('a[href]:not([href="#"], [href^="javascript:" i])');
  const isKnown =
    element.matches('input, select, textarea, iframe, frame, object, embed') ||
    (leads && /^(link|tab)$/.test(roleOf(element)));

  return {
    role: roleOf(element),
    name,
    ...(shown && shown !== name && { shown }),
    ...(element.getAttribute('role')?.trim() && !isKnown && { claimsRole: true }),
    url: location.origin === 'null' ? location.href : location.origin + location.pathname,
    address: location.href,
    title: clip(document.title, 200),
    loadedAt: performance.timeOrigin,
    ...(buttonType && { inputType: buttonType }),
    ...(options && { options }),
    inForm: scope !== null || writes,
    takesCard: isPaymentFrame || takesCard(document),
    focusEditable: element.matches('textarea') || isEditable(element),
    ...(submit && { defaultSubmitName: clip(nameOf(submit), 200) }),
    ...(nearby && { nearbyText: nearby.slice(0, 200) }),
    fields,
    ...(language && { language }),
    ...(!writes && { pageFields: fieldsIn(document.body) }),
    ...(takesPassword && { takesPassword: true }),
    ...effects,
    ...parts.readSurroundings(element, form ?? dialog, rules, cardField),
  };
}
