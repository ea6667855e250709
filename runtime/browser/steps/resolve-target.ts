import type { Locator, Page } from 'playwright-core';
import type { ElementTarget, NamedBy } from '../../../common/browser/element-target.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { splitWords } from '../../../common/text/fold-text.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { asRead, whileAsRead } from '../reading/as-read.ts';

const roles = splitWords(`
  alert alertdialog application article banner blockquote button caption cell checkbox code columnheader combobox
  complementary contentinfo definition deletion dialog directory document emphasis feed figure form generic grid
  gridcell group heading img insertion link list listbox listitem log main marquee math meter menu menubar menuitem
  menuitemcheckbox menuitemradio navigation none note option paragraph presentation progressbar radio radiogroup region
  row rowgroup rowheader scrollbar search searchbox separator slider spinbutton status strong subscript superscript
  switch tab table tablist tabpanel term textbox time timer toolbar tooltip tree treegrid treeitem`);

type Role = Parameters<Page['getByRole']>[0];

/** The page shows another thing where the agent's element was; nothing was done to it. */
export class ChangedElement extends OstrelError {
  constructor(target: ElementTarget) {
    const text = `What is now at ${targetName(target)} is not what I read there: the page changed meanwhile. Nothing was done to it. I go by the page as it is now.`;
    super('conflict', text);
  }
}

/**
 * The element that a step names, if it is still what the agent read. There is no other way to one. May match nothing that is
 * still to come, or several.
 */
export async function resolveTarget(page: Page, target: ElementTarget, timeoutMs: number): Promise<Locator> {
  const matches = locate(page, target);
  const found = target.nth === undefined ? matches : matches.nth(target.nth);
  const same = asRead(found, namedBy(target));
  const count = (of: Locator) => answerWithin(timeoutMs, of.count()).catch(() => 0);
  const matching = await count(found);
  // The driver would wait out the whole time limit for a ref that is gone.
  if (matching === 0 && target.ref) throw goneError(target);
  // It says itself that there are several.
  if (matching > 1) return found;
  if (matching === 1 && (await count(same)) === 0 && (await count(found)) === 1) throw new ChangedElement(target);
  return same;
}

/** The driver may wait long for a button, and the page change it meanwhile: then the press reaches nothing. */
export async function actAsRead(
  page: Page,
  target: ElementTarget,
  timeoutMs: number,
  act: () => Promise<void>,
): Promise<void> {
  const element = await (await resolveTarget(page, target, timeoutMs)).elementHandle({ timeout: timeoutMs });
  if (element && !(await whileAsRead(element, namedBy(target), timeoutMs, act))) throw new ChangedElement(target);
}

export function goneError(target?: ElementTarget): OstrelError {
  const text = `${targetName(target)} is not on the page any more. Take a new browser.snapshot.`;
  return new OstrelError('not_found', text);
}

function namedBy({ ref, role, label, placeholder, text, nth }: ElementTarget): NamedBy {
  if (ref) return 'ref';
  return nth === undefined && (role || label || placeholder || text) ? 'words' : 'place';
}

function locate(page: Page, { ref, role, name, label, placeholder, text, css, exact }: ElementTarget): Locator {
  if (ref) {
    if (!/^[a-z\d]{1,24}$/i.test(ref)) {
      throwBadRequest(`Invalid ref "${ref}". Use a ref like e12 from browser.snapshot.`);
    }
    return page.getByRef(ref);
  }
  if (role) {
    const known = role.toLowerCase();
    if (!roles.includes(known)) throwBadRequest(`Unknown ARIA role "${role}".`);
    // What lies in an element is part of its name, a password too.
    return name
      ? without(page, 'inside', page.getByRole(known as Role, { name, exact }))
      : page.getByRole(known as Role);
  }
  if (label) return page.getByLabel(label, { exact });
  if (placeholder) return page.getByPlaceholder(placeholder, { exact });
  if (text) return without(page, 'held', page.getByText(text, { exact }));
  if (css) return locateCss(page, css);
  throwBadRequest('Say which element: ref (from browser.snapshot), role+name, label, placeholder, text or css.');
}

/** Whether a selector finds anything must not tell what stands in a field: a password could be guessed letter by letter. */
export function locateCss(page: Page, css: string): Locator {
  // The driver has ways to find that are no CSS, and some of them read fields.
  if (css.includes('>>') || css.includes('/*')) throwBadRequest('css is one plain CSS selector, without ">>" or "/*".');
  if (/\[\s*(?:[^\s\]|=]*\|)?\s*value\s*[~|^$*]?=/i.test(withoutEscapes(css))) {
    throwBadRequest('css finds nothing by its value: I name the element by ref, role+name, label or text.');
  }
  const found = page.locator(`css=${css}`);
  return /:(?:has-)?text/i.test(withoutEscapes(css)) ? without(page, 'held', found) : found;
}

/** Without the elements whose words may be a secret's. */
function without(page: Page, fields: 'inside' | 'held', found: Locator): Locator {
  return found.filter({ hasNot: page.locator(`secret-field=${fields}`) });
}

function withoutEscapes(css: string): string {
  return css.replace(/\\(?:([\da-f]{1,6})\s?|(.))/gi, (_, code, sign) =>
    code ? String.fromCodePoint(Math.min(Number.parseInt(code, 16), 0x10ffff)) : sign,
  );
}

/** How messages speak of it. */
export function targetName(target?: ElementTarget): string {
  if (!target) return 'the page';
  const { ref, role, name, label, placeholder, text, css } = target;
  if (ref) return `element ${ref}`;
  if (role) return name ? `${role} "${name}"` : role;
  if (label || placeholder) return `field "${label || placeholder}"`;
  if (text) return `"${text}"`;
  return css ? `css ${css}` : 'element';
}
