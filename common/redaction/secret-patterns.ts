export interface SecretPattern {
  name: string;
  kind: 'note' | 'api_key' | 'token';
  /** What redaction writes in place of a match. */
  mark: string;
  pattern: RegExp;
  /** Stricter, for what a person wrote into a chat. */
  chat?: RegExp;
}

const key = { kind: 'api_key', mark: '[key]' } as const;
const token = { kind: 'token', mark: '[token]' } as const;

/** All patterns are global: use them with `matchAll` or `replace`. */
export const secretPatterns: readonly SecretPattern[] = [
  {
    name: 'Private key',
    kind: 'note',
    mark: '[private key]',
    pattern: /-----BEGIN [A-Z ]*PRIVATE KEY-----.*?-----END [A-Z ]*PRIVATE KEY-----/gs,
  },
  { name: 'API key', ...key, pattern: /\b[spr]k-[\w-]{16,}/g, chat: /\b[spr]k-[\w-]{32,}/g },
  { name: 'Stripe key', ...key, pattern: /\b[sr]k_(?:live|test)_[A-Za-z0-9]{16,}\b/g },
  { name: 'Stripe webhook secret', ...token, pattern: /\bwhsec_[A-Za-z0-9]{16,}\b/g },
  { name: 'GitHub token', ...token, pattern: /\bgh[pousr]_[A-Za-z0-9]{20,}\b/g },
  { name: 'GitHub token', ...token, pattern: /\bgithub_pat_\w{20,}\b/g },
  { name: 'Slack token', ...token, pattern: /\bxox[abposr]-[A-Za-z0-9-]{10,}\b/g },
  { name: 'Telegram bot token', ...token, pattern: /\b\d{8,10}:[\w-]{35}(?![\w-])/g },
  { name: 'AWS key', ...key, pattern: /\bAKIA[A-Z0-9]{16}\b/g },
  { name: 'Google API key', ...key, pattern: /\bAIza[\w-]{30,}\b/g },
  // Only a run's first start is tried, or a long run of starts would take seconds.
  { name: 'Token', ...token, pattern: /\beyJ(?<!\beyJ[\w-]*?eyJ)[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}/g },
  {
    name: 'Token',
    ...token,
    // The leading look-ahead keeps the look-behind from walking a long run of blanks again at each of them.
    pattern: /(?=\S)(?<=\b(?:Bearer|Basic)\s+)[\w.~+/=-]{12,}/gi,
    chat: /(?=\S)(?:(?<=\bBearer[ \t]+)[\w.~+/=-]{20,}|(?<=\bBasic[ \t]+)[A-Za-z0-9+/]{16,}={0,2}(?![\w-]))/g,
  },
];
