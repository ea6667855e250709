/** The header names of each column, the best first. */
const importColumnAliases = {
  name: 'name|title|account|item name|entry',
  url: 'url|login_uri|uri|website|web site|login url|origin|origin_url|urls|hostname|site',
  username: 'username|login_username|user name|login|login name|user|email|e-mail|username1',
  password: 'password|login_password|pass|passwort|kennwort',
  totp: 'totp|login_totp|otpauth|otp|otpsecret|otp secret|otpurl|one-time password|2fa|mfa',
  notes: 'note|notes|extra|comment|comments|notiz|notizen',
  folder: 'folder|group|grouping|category|vault|collection',
  type: 'type|item type',
  kind: 'kind',
  description: 'description',
  tags: 'tags',
  route: 'route',
  number: 'number',
  expiry: 'expiry',
  cvc: 'cvc',
  holder: 'holder',
};

export type Column = keyof typeof importColumnAliases;

/** A manager's own bookkeeping: nothing that the person wrote is lost with it. */
const bookkeeping =
  /^(?:icon|last modified|created|fav|favorite|reprompt|archived|guid|httprealm|formactionorigin|time(?:created|lastused|passwordchanged)|(?:create|modify)time)$/;

export function isBookkeeping(headerName: string): boolean {
  return bookkeeping.test(headerName);
}

export function headerNames(cells: readonly string[]): string[] {
  return cells.map((cell) => cell.trim().toLowerCase().replace(/^"|"$/g, ''));
}

/** -1 when the header lacks the column. */
export function columnPosition(header: readonly string[], column: Column): number {
  const name = importColumnAliases[column].split('|').find((alias) => header.includes(alias));
  return name === undefined ? -1 : header.indexOf(name);
}
