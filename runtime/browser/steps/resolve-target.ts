import type { Locator, Page } from 'playwright-core';
import type { ElementTarget } from '../../../common/browser/element-target.ts';
import { throwBadRequest } from '../../../common/errors.ts';
import { splitWords } from '../../../common/text/fold-text.ts';

const roles = splitWords(`
  alert alertdialog application article banner blockquote button caption cell checkbox code columnheader combobox
  complementary contentinfo definition deletion dialog directory document emphasis feed figure form generic grid
  gridcell group heading img insertion link list listbox listitem log main marquee math meter menu menubar menuitem
  menuitemcheckbox menuitemradio navigation none note option paragraph presentation progressbar radio radiogroup region
  row rowgroup rowheader scrollbar search searchbox separator slider spinbutton status strong subscript superscript
  switch tab table tablist tabpanel term textbox time timer toolbar tooltip tree treegrid treeitem`);

type Role = Parameters<Page['getByRole']>[0];

/** May match no element, or several. */
export function resolveTarget(page: Page, target: ElementTarget): Locator {
  const matches = locate(page, target);
  return target.nth === undefined ? matches : matches.nth(target.nth);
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
