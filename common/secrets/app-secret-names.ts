import { nameWords } from '../redaction/sensitive-names.ts';

const secretName = /token|secret|password|api[-_]?key/i;

/** "SLACK_WEBHOOK_URL" and "SENTRY_DSN" hold an address, and whoever knows it is let in. */
export function opensByAddress(name: string): boolean {
  return /webhook/i.test(name) || nameWords(name).some((word) => word.endsWith('dsn'));
}

/** Whether an app's variable or header of this name is kept in the secrets, whatever else the name says. */
export function isAppSecretName(name: string): boolean {
  return secretName.test(name) || opensByAddress(name);
}
