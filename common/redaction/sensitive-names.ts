import { splitWords } from '../text/fold-text.ts';

/** Where a name stands: in the app's own data, on the web, in a web address. Each takes in the one before it. */
type NameLevel = 'app' | 'web' | 'address';

export const appLevelWords = splitWords(`
  token tokens secret secrets password passwords passwd passwort kennwort passphrase passcode pwd apikey accesskey
  privatekey authorization cookie cookies credential credentials cipher ciphertext jwt bearer otp`);
const webWords = splitWords(
  'key pass auth session sessionid signature salt dsn webhook pat private cert refresh csrf xsrf pin cvc cvv',
);
const addressWords = splitWords('code state nonce sid sig');

/** These count at the end of a longer word too. */
const suffixWords = splitWords(
  'token secret password passwd pwd apikey cookie credential sessionid key auth signature code state nonce sid',
);

const wordsAt: Record<NameLevel, Set<string>> = {
  app: new Set(appLevelWords),
  web: new Set([...appLevelWords, ...webWords]),
  address: new Set([...appLevelWords, ...webWords, ...addressWords]),
};

export function isSensitiveName(name: string, level: NameLevel): boolean {
  const sensitive = wordsAt[level];
  const counts = (word: string) =>
    sensitive.has(word) || suffixWords.some((suffix) => word.endsWith(suffix) && sensitive.has(suffix));
  return nameWords(name).some((word, index, words) => counts(word) || counts((words[index - 1] ?? '') + word));
}

/** "X-APIKey" is x, api, key. */
export function nameWords(name: string): string[] {
  return splitWords(name.replace(/(?<=[a-z\d])(?=[A-Z])|(?<=[A-Z])(?=[A-Z][a-z])/g, ' ').toLowerCase());
}
