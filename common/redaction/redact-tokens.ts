const leastSecretChars = 6;

/** A shorter secret, such as a local server's key "none", would take ordinary words with it. */
export function redactGiven(text: string, secrets: readonly (string | undefined)[]): string {
  return secrets.reduce<string>(
    (rest, secret = '') => (secret.length >= leastSecretChars ? rest.replaceAll(secret, '[redacted]') : rest),
    text,
  );
}

/** These secrets, bearer tokens and JSON web tokens. */
export function redactTokens(text: string, secrets: readonly (string | undefined)[] = []): string {
  return redactGiven(text, secrets)
    .replace(/Bearer [\w.~+/=-]{12,}/g, 'Bearer [redacted]')
    .replace(/eyJ[\w-]{10,}\.[\w-]{10,}\.[\w-]*/g, '[redacted]');
}
