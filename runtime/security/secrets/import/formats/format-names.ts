export const unknownFormat = 'a password export';
export const envFormat = '.env file';
export const jsonFormat = 'JSON file';

/** A format with sets of header names, any one of which gives it away. The first that fits counts. */
const byHeader: [format: string, ...signs: string[]][] = [
  ['Tamsel export', 'totp kind description tags route'],
  ['Bitwarden', 'login_uri', 'login_password'],
  ['Firefox', 'guid', 'httprealm', 'formactionorigin'],
  ['Dashlane', 'username2', 'otpsecret'],
  ['LastPass', 'grouping', 'extra fav'],
  ['NordPass', 'cardholdername'],
  ['Proton Pass', 'vault email'],
  ['1Password', 'archived otpauth'],
  ['Safari / Apple Passwords', 'otpauth'],
  ['KeePass', 'group title'],
];

/** These all write the same columns. */
const chromeLike: [format: string, fileName: RegExp][] = [
  ['Microsoft Edge', /edge/i],
  ['Brave', /brave/i],
  ['Opera', /opera/i],
  ['Vivaldi', /vivaldi/i],
  ['Arc', /arc\b/i],
  ['Chrome', /chrome|google/i],
];

const byFileName: typeof chromeLike = [
  ...chromeLike,
  ['Firefox', /firefox|logins\.csv/i],
  ['Safari / Apple Passwords', /safari|apple|icloud/i],
  ['Bitwarden', /bitwarden/i],
  ['1Password', /1password/i],
  ['KeePass', /keepass/i],
  ['LastPass', /lastpass/i],
  ['Dashlane', /dashlane/i],
  ['Proton Pass', /proton/i],
  ['NordPass', /nordpass/i],
];

export function passwordExportFormat(header: readonly string[], fileName = ''): string {
  const holds = (names: string) => names.split(' ').every((name) => header.includes(name));
  const guess = (formats: typeof chromeLike) => formats.find(([, pattern]) => pattern.test(fileName))?.[0];
  const known = byHeader.find(([, ...signs]) => signs.some(holds));
  if (known) return known[0];
  if (holds('name url username password') && new Set(header).size <= 5)
    return guess(chromeLike) ?? 'Chrome, Edge or Brave';
  return guess(byFileName) ?? unknownFormat;
}
