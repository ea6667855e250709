import type { ElementFacts } from '../browser/element-facts.ts';
import type { SecretFieldRules } from '../browser/secret-field-rules.ts';

/**
 * What a step on an element would touch: its control, the form, dialog or composer around it, and what is written there.
 */
export function describeElement(
  start: Element | null,
  sha256: (text: string) => string,
  rules: Pick<SecretFieldRules, 'paymentHosts'>,
): ElementFacts | null {
  const cardField =
    '[autocomplete*="cc-" i], ' +
    ['cardnumber', 'card_number', 'card-number', 'ccnum', 'cvc', 'cvv']
      .map((word) => `input[name*="${word}" i], input[id*="${word}" i]`)
      .join(', ');
  const control =
    'button, a[href], input:not([type=hidden]), select, textarea, summary, [role=button], [role=link], ' +
    '[role=menuitem], [role=tab], [role=checkbox], [role=switch], [role=textbox], [role=searchbox], [role=combobox]';

  const clip = (text: string | null | undefined, max: number) => (text ?? '').replace(/\s+/g, ' ').trim().slice(0, max);
  const isEditable = (element: Element) => element instanceof HTMLElement && element.isContentEditable;
  const isInput = (element: Element | null) => element instanceof HTMLInputElement;
  const parentOf = (element: Element) =>
    element.parentElement ??
    (element.getRootNode() instanceof ShadowRoot ? (element.getRootNode() as ShadowRoot).host : null);

  const roleOf = (element: Element): string => {
    // Whatever it says of itself, nothing here knows what a click in it does.
    if (element.matches('iframe, frame, object, embed')) return 'iframe';
    const said = element.getAttribute('role')?.trim().split(/\s+/)[0];
    if (said) return said;
    if (element instanceof HTMLInputElement) {
      const byType: Record<string, string> = {
        hidden: '',
        checkbox: 'checkbox',
        radio: 'radio',
        button: 'button',
        submit: 'button',
        reset: 'button',
        image: 'button',
        range: 'slider',
        search: 'searchbox',
        number: 'spinbutton',
      };
      return byType[element.type] ?? 'textbox';
    }
    if (element.matches('a')) return element.hasAttribute('href') ? 'link' : '';
    const byTag: Record<string, string> = {
      BUTTON: 'button',
      SUMMARY: 'button',
      SELECT: 'combobox',
      TEXTAREA: 'textbox',
      IMG: 'img',
      OPTION: 'option',
      BODY: 'document',
    };
    return (
      byTag[element.tagName] ?? (/^H[1-6]$/.test(element.tagName) ? 'heading' : isEditable(element) ? 'textbox' : '')
    );
  };

  const nameOf = (element: Element): string => {
    const attribute = (name: string) => element.getAttribute(name) ?? '';
    const said = attribute('aria-label');
    if (said.trim()) return said;
    const root = element.getRootNode() as Document | ShadowRoot;
    const labelled = attribute('aria-labelledby')
      .split(/\s+/)
      .filter(Boolean)
      .map((id) => root.getElementById?.(id)?.textContent ?? '')
      .join(' ');
    if (labelled.trim()) return labelled;
    if (element instanceof HTMLInputElement) {
      if (['submit', 'button', 'reset'].includes(element.type)) return element.value || element.title;
      if (element.type === 'image') return element.alt || element.value || element.title;
    }
    const labels = (element as HTMLInputElement).labels;
    if (labels?.length) return [...labels].map((label) => label.textContent).join(' ');
    if (element instanceof HTMLImageElement) return element.alt || element.title;
    if (element.matches('input, textarea, select') || isEditable(element)) {
      return attribute('placeholder') || attribute('data-placeholder') || attribute('title');
    }
    if (element.textContent?.trim()) return element.textContent;
    const inner = element.querySelector('[aria-label], img[alt], svg title');
    return inner?.getAttribute('aria-label') || inner?.getAttribute('alt') || inner?.textContent || attribute('title');
  };

  const writingIn = (element: Element): string => {
    if (element.matches(cardField) || (isInput(element) && (element as HTMLInputElement).type === 'password'))
      return '';
    const value = (element as HTMLTextAreaElement).value;
    // biome-ignore lint/performance/useDomNodeTextContent: hidden text is not sent
    return (typeof value === 'string' ? value : ((element as HTMLElement).innerText ?? '')).trim();
  };
  const isWritingField = (element: Element) =>
    element.matches('textarea, [role=textbox]') ||
    (isEditable(element) && !(element.parentElement && isEditable(element.parentElement)));
  const writtenFields = (scope: Element) =>
    [...scope.querySelectorAll('textarea, [contenteditable], [role=textbox]')].filter(
      (element) => isWritingField(element) && writingIn(element),
    );

  const takesPayments = (scope: ParentNode) => {
    if (scope.querySelector(cardField)) return true;
    // An address that is none stays as it was written.
    return [...scope.querySelectorAll<HTMLIFrameElement>('iframe[src]')].some(
      ({ src }) => URL.canParse(src) && new RegExp(rules.paymentHosts).test(new URL(src).hostname),
    );
  };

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
  let fields = scope ? writtenFields(scope) : [];
  for (let at: Element | null = scope ? null : element, level = 0; at && level < 5 && fields.length === 0; level++) {
    const itself = level === 0 && isWritingField(at) && writingIn(at) ? [at] : [];
    fields = [...itself, ...writtenFields(at)];
    at = parentOf(at);
  }
  const line =
    element instanceof HTMLInputElement && /^(text|search|email|url|tel)$/.test(element.type) && writingIn(element)
      ? [element]
      : [];
  const texts = [...fields, ...line.filter((field) => !fields.includes(field))].map((field) =>
    writingIn(field).slice(0, 5000),
  );

  // Whom a mail is for, how much is paid: it goes out too. A code is another one at each try.
  const choices = [...(scope?.querySelectorAll<HTMLInputElement | HTMLSelectElement>('input, select') ?? [])]
    .filter(
      ({ type, autocomplete }) =>
        !/^(hidden|file|submit|button|image|reset)$/.test(type) && autocomplete !== 'one-time-code',
    )
    .map((field) => (/^(checkbox|radio)$/.test(field.type) ? String(field.matches(':checked')) : writingIn(field)));

  const headingNear = () => {
    for (let at: Element | null = element, level = 0; at && level < 5; level++) {
      const heading = at.querySelector('h1, h2, h3, h4, [role=heading]');
      if (heading?.textContent?.trim()) return heading.textContent;
      at = parentOf(at);
    }
    return '';
  };
  const around = scope ?? element.closest('[role=region], section[aria-label]');
  const nearby = [element.getAttribute('placeholder'), around?.getAttribute('aria-label'), headingNear()]
    .map((text) => clip(text, 200))
    .filter(Boolean)
    .join(' · ');
  const submit = form?.querySelector('button:not([type]), button[type=submit], input[type=submit], input[type=image]');
  const buttonType =
    element instanceof HTMLButtonElement
      ? element.getAttribute('type') || 'submit'
      : isInput(element) && /^(submit|button|image|reset|search)$/.test((element as HTMLInputElement).type)
        ? (element as HTMLInputElement).type
        : undefined;

  return {
    role: roleOf(element),
    name: clip(nameOf(element), 200),
    ...(element.getAttribute('role')?.trim() && !element.matches('input, select, textarea') && { claimsRole: true }),
    url: location.origin === 'null' ? location.href : location.origin + location.pathname,
    ...(buttonType && { inputType: buttonType }),
    inForm: scope !== null || fields.length > 0,
    formHasText: fields.length > 0,
    formHasPayment: takesPayments(scope ?? document),
    focusEditable: element.matches('textarea') || isEditable(element),
    ...(submit && { defaultSubmitName: clip(nameOf(submit), 200) }),
    ...(nearby && { nearbyText: nearby.slice(0, 200) }),
    textHash: texts.length + choices.length > 0 ? sha256([...texts, ...choices].join('\u0001')) : '',
    preview: clip(texts.join(' · '), 5000),
  };
}
