// Which fields are secret by what they are called, in web pages of both browsers and in programs' windows. What a page says
// besides, by its inputs and frames, stands in `common/in-page/secret-fields.ts`. A phone goes by its fields' kind alone.

/** Words that name a field for a card's number, a code or a password. "~" stands for one optional blank, "_", "." or "-". */
const secretWords = [
  '(?:credit~)?card~(?:number|num|no)',
  'cc~(?:number|num|csc|exp)',
  'cv[cv]2?|csc',
  'security~code',
  'pin(?:~code)?',
  'pass(?:word|wd|code|phrase|wort)|kennwort',
  'one~time~(?:code|password)',
  'otp|tan',
  '(?:2fa|verification)~code',
  'kartennummer|kartenprüf\\p{L}*',
  'sicherheits(?:code|schlüssel)',
  'prüf(?:nummer|ziffer|code)',
  'einmal(?:code|passwort)|bestätigungscode',
  '(?:recovery|seed|backup)~(?:phrase|key|code)s?|wiederherstellungs\\p{L}*',
];
/** A card says so, and so do passports, offers and tickets. */
const cardDateWords = [
  '(?:expiry|expiration)(?:~date)?|exp~date',
  'valid~(?:thru|until|to)',
  'mm ?/ ?(?:yy|jj)',
  'ablauf\\p{L}*|gültig~bis',
];

/** Of a field for a password, whether it shows what stands in it or not: by its label, or the name that its maker gave it. */
export const passwordWords = /pass(?:word|wd|phrase|wort)|kennwort|contraseña|mot de passe|wachtwoord|lösenord/iu;
/** These count within longer names, too. */
const keyWords = /(?:api|secret|private|access|master)[ _-]?key|(?:api|auth|access)[ _-]?token|client[ _-]?secret/iu;

/** Around the field for a card's number or code: what is asked beside it goes with it. */
export const cardWords = /cc-(?:number|csc)|card.?num|cv[cv]|kartennummer|kartenprüf/iu;
/** In the names that its maker gave a field for card data: nobody sees into it, whatever stands there. */
export const cardFieldNames = /card.?number|cc.?num|cvc|cvv|csc|security.?code|(?:card|cc).?exp/i;

/** Global: use these with `matchAll` or `search`. */
export const secretFieldPattern = new RegExp(
  [patternOf(secretWords), passwordWords, keyWords].map(({ source }) => source).join('|'),
  'giu',
);
export const cardDatePattern = patternOf(cardDateWords);
/** Whatever a stored value may stand behind. */
export const secretLabelPattern = patternOf([...secretWords, ...cardDateWords]);

/** A hint only, for where nothing else says what a field is for. */
export function isSecretFieldLabel(text: string): boolean {
  return text.search(secretFieldPattern) >= 0;
}

/** By the name that a program's maker gave it: "billingCardNumber2". */
export function isSecretFieldName(name: string): boolean {
  return isSecretFieldLabel(name) || isNamedFor(name, secretFieldPattern.source);
}

/**
 * Whether the last words of such a name, which say what a field holds, are `labels`: a "newPin2" is a PIN, and a "pinColor" is a
 * colour. Runs in pages too.
 */
export function isNamedFor(name: string, labels: string): boolean {
  const words = name.replace(/(?<=[\p{Ll}\d])(?=\p{Lu})|(?<=\p{Lu})(?=\p{Lu}\p{Ll})/gu, ' ');
  const aboutFields = '(?:input|field|box|text|value|confirm|confirmation|repeat|again)';
  return new RegExp(`(?:${labels})(?:[\\d_. -]*${aboutFields})*[\\d_. -]*$`, 'iu').test(words);
}

/** How a value that was typed into a secret field is shown. */
export function maskedFieldValue(value: string): string {
  const digits = value.replace(/[\s.-]/g, '');
  return /^\d{12,19}$/.test(digits) ? `•••• ${digits.slice(-4)}` : `•••• (${[...value].length} characters)`;
}

function patternOf(words: string[]): RegExp {
  const spelled = words.join('|').replaceAll('~', '[ _.-]?');
  return new RegExp(`(?<![\\p{L}\\p{N}])(?:${spelled})(?!\\p{L})`, 'giu');
}
