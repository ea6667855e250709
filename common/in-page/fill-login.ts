export interface PageLogin {
  /** Where it may be filled in, whatever the tab shows by now. */
  origin: string;
  username?: string;
  password?: string;
}

/**
 * Types a login where the person would. Gives the fields that were filled, or nothing on another site. All of it happens
 * in one go, so the page can neither move on nor point to another field in between.
 */
export function fillLogin({ origin, username, password }: PageLogin): string[] | null {
  if (location.origin !== origin) return null;
  const namePattern = /user|mail|login|account|benutzer/i;
  const isName = ({ name, id, autocomplete, placeholder }: HTMLInputElement) =>
    namePattern.test([name, id, autocomplete, placeholder].join(' '));
  const isUserField = (field: HTMLInputElement) => ['text', 'email', 'tel'].includes(field.type) || isName(field);

  // Pages keep fields for robots, or for later, that take no room.
  const hasSize = ({ offsetWidth, offsetHeight }: HTMLElement) => offsetWidth > 1 && offsetHeight > 1;
  const fields = [...document.querySelectorAll('input')].filter(
    (field) =>
      !field.disabled && !field.readOnly && hasSize(field) && field.checkVisibility({ visibilityProperty: true }),
  );
  const focused = fields.find((field) => field === document.activeElement);
  const secrets = fields.filter(({ type }) => type === 'password');
  const secret = secrets.find((field) => field === focused) ?? secrets[0];
  const others = fields.filter((field) => field.type !== 'password' && isUserField(field));
  const before = others.filter(
    (field) =>
      !secret ||
      ((!secret.form || field.form === secret.form) &&
        (field.compareDocumentPosition(secret) & Node.DOCUMENT_POSITION_FOLLOWING) > 0),
  );
  const user = others.find((field) => field === focused) ?? before.findLast(isName) ?? before.at(-1);

  const filled: string[] = [];
  const type = (name: string, field: HTMLInputElement | undefined, value: string | undefined) => {
    if (!field || !value) return;
    const kind = field.type;
    field.focus();
    field.select();
    // What the page does as it gets the focus has happened by now.
    if (document.activeElement !== field || field.type !== kind) return;
    if (document.execCommand('insertText', false, value)) filled.push(name);
  };
  type('username', user, username);
  type('password', secret, password);
  return filled;
}
