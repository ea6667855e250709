/** Words that name a field for a card, a code or a password. "~" stands for one optional blank, "_", "." or "-". */
const labelWords = [
  '(?:credit~)?card~(?:number|num|no)',
  'cc~(?:number|num|csc|exp)',
  'cv[cv]2?|csc',
  'security~code',
  '(?:expiry|expiration)(?:~date)?|exp~date',
  'valid~(?:thru|until|to)',
  'mm ?/ ?(?:yy|jj)',
  'pin(?:~code)?',
  'pass(?:word|wd|code|phrase|wort)|kennwort',
  'one~time~(?:code|password)',
  'otp|tan',
  '(?:2fa|verification)~code',
  'kartennummer|kartenprüf\\p{L}*',
  'sicherheits(?:code|schlüssel)',
  'prüf(?:nummer|ziffer|code)',
  'ablauf\\p{L}*|gültig~bis',
  'einmal(?:code|passwort)|bestätigungscode',
];

/** Global: use it with `matchAll` or `search`. */
export const secretFieldLabelPattern = new RegExp(
  `(?<![\\p{L}\\p{N}])(?:${labelWords.join('|').replaceAll('~', '[ _.-]?')})(?!\\p{L})`,
  'giu',
);

export function isSecretFieldLabel(text: string): boolean {
  return text.search(secretFieldLabelPattern) >= 0;
}

/** Of a field for a password, whether it shows what stands in it or not: by its label, or the name that its maker gave it. */
export const passwordWords = /pass(?:word|wd|phrase|wort)|kennwort|contraseña|mot de passe|wachtwoord|lösenord/iu;

/** How a value that was typed into a secret field is shown. */
export function maskedFieldValue(value: string): string {
  const digits = value.replace(/[\s.-]/g, '');
  return /^\d{12,19}$/.test(digits) ? `•••• ${digits.slice(-4)}` : `•••• (${[...value].length} characters)`;
}
