import { type FoundSecret, findSecrets } from './find-secrets.ts';
import { replaceSpans } from './replace-spans.ts';

/** The name of a find, how its value begins, and the word in its mark. The first that fits counts. */
const markWords: [name: string, start: RegExp, word: string][] = [
  ['Stripe key', /^[sr]k_live_/, 'stripe-live'],
  ['Stripe key', /^/, 'stripe-test'],
  ['Stripe webhook secret', /^/, 'stripe-webhook'],
  ['API key', /^sk-ant-/, 'anthropic-key'],
  ['API key', /^sk-proj-/, 'openai-key'],
  ['API key', /^/, 'api-key'],
  ['GitHub token', /^/, 'github-token'],
  ['Slack token', /^/, 'slack-token'],
  ['Telegram bot token', /^/, 'telegram-token'],
  ['AWS key', /^/, 'aws-key'],
  ['Google API key', /^/, 'google-api-key'],
  ['Private key', /^/, 'private-key'],
  ['Token', /^eyJ/, 'jwt'],
  ['Token', /^/, 'bearer-token'],
];

/** Masks what merely looks like a key, although nobody stored it. Mini-app code is searched too. */
export function maskSecretPatterns(text: string): string {
  if (text.length < 16) return text;
  const spans = findSecrets(text, { apps: false }).map((found) => ({ ...found, mark: patternMark(found) }));
  return replaceSpans(text, spans);
}

function patternMark(found: FoundSecret): string {
  const word = markWords.find(([name, start]) => name === found.name && start.test(found.value))?.[2];
  return `‹secret:${word ?? 'key'}›`;
}
