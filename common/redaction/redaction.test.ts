import { expect, test } from 'vitest';
import { cleanAddress } from './clean-address.ts';
import { findSecrets, insideSecretHandle } from './find-secrets.ts';
import { redactText } from './redact-text.ts';
import { redactUrl, redactUrls, redactUrlsNarrow } from './redact-urls.ts';
import { isSensitiveName } from './sensitive-names.ts';

const body = 'a1B2'.repeat(9);
const pem = (edge: string) => `-----${edge} RSA PRIVATE KEY-----`;

test.each([
  [`sk-proj-${body}`, 'API key', '[key]'],
  [`rk_live_${body}`, 'Stripe key', '[key]'],
  [`whsec_${body}`, 'Stripe webhook secret', '[token]'],
  [`ghs_${body}`, 'GitHub token', '[token]'],
  [`github_pat_${body}`, 'GitHub token', '[token]'],
  [`xoxb-${body}`, 'Slack token', '[token]'],
  [`4242424242:${body.slice(1)}`, 'Telegram bot token', '[token]'],
  [`AKIA${'A1'.repeat(8)}`, 'AWS key', '[key]'],
  [`AIza${body}`, 'Google API key', '[key]'],
  [`eyJ${body}.${body}.${body}`, 'Token', '[token]'],
  [`${pem('BEGIN')}\nsk-${body}\n${pem('END')}`, 'Private key', '[private key]'],
  [body, 'Token', '[token]'],
])('%s is found once and masked', (value, name, mark) => {
  const text = `Bearer ${value} here`;
  expect(findSecrets(text)).toMatchObject([{ start: 7, end: 7 + value.length, value, name }]);
  expect(redactText(text)).toBe(`Bearer ${mark} here`);
});

test('words, handles and the code of mini-apps are no secrets of the person', () => {
  const app = `\`\`\`app\nconst key = "pk-${body}"\n\`\`\``;
  expect(findSecrets(`sk-${'word'.repeat(9)} secret://x-sk-${body} Basic understanding-of-2-things ${app}`)).toEqual(
    [],
  );
  expect(findSecrets(app, { apps: false })).toHaveLength(1);
  expect(['c1 now', 'now'].map((value) => insideSecretHandle('use secret://abc1 now', value))).toEqual([true, false]);
});

test.each([
  ['accessToken', 'app web address'],
  ['X-API-Key', 'app web address'],
  ['csrftoken', 'app web address'],
  ['sessionKey', 'web address'],
  ['code', 'address'],
  ['author', ''],
])('the name %s is sensitive at: %s', (name, levels) => {
  expect((['app', 'web', 'address'] as const).filter((level) => isSensitiveName(name, level)).join(' ')).toBe(levels);
});

test.each([
  ['db_Password: "two words" tokens: 12', 'db_Password: [redacted] tokens: 12'],
  ['API-KEY=abc secret://kept', 'API-KEY=[redacted] secret://kept'],
  ['/cb?code=abc&page=2', '/cb?code=[redacted]&page=2'],
  ['ada.l+x@mail.example.org.', '[email].'],
  ['C:\\users\\Ada\\x and /home/ada/x', 'C:\\users\\[user]\\x and /home/[user]/x'],
  ['C:\\Users\\Ada King\\x, C:/Users/ada and /tmp', 'C:\\Users\\[user]\\x, C:/Users/[user] and /tmp'],
  ['4111 1111 1111 1111 or 4111 1111 1111 1112', '[card] or 4111 1111 1111 1112'],
])('%s is shown as %s', (text, shown) => {
  expect(redactText(text)).toBe(shown);
});

// «…» is hidden in both forms, ‹‹…›› only in the wide one.
test.each([
  '(https://«ada:pw»@x.test/a?access_token=«abc»).',
  'https://ada@x.test/?key=‹‹abc››&amp;state=‹‹on››&page=2',
  '[https://x.test/?token=«abc»](https://«ada:pw»@x.test/?token=«abc»)',
  '**https://x.test/magiclink/«abc»** _https://«ada:pw»@x.test_',
  'https://x.test/cb?code=«abc»#state=«def»',
  'https://x.test/verify/«01234567890123456789» https://x.test/verify/0123456789?key=«abc»',
  'https://x.test/Magic-Link/«abc»#«def» https://x.test/docs#0123456789012345',
  'wss://x.test/#/reset-password/«01234567890123456789»?sig=«abc»',
  'https://x.test/?token=secret://abc&password=‹secret:mail›',
])('%s', (marked) => {
  const plain = (text: string) => text.replace(/[«»]|‹‹|››/g, '');
  const narrow = marked.replace(/«.*?»/g, 'hidden');
  expect(redactUrlsNarrow(plain(marked))).toBe(plain(narrow));
  expect(redactUrls(plain(marked))).toBe(narrow.replace(/‹‹.*?››/g, 'hidden'));
});

test('a single address loses its user and a fragment with a token', () => {
  expect(redactUrl('https://ada:pw@X.test?code=1&q=2#id_token=3')).toBe('https://x.test/?code=hidden&q=2#hidden');
});

test.each([
  ['/blog/how-to-reset-an-iPhone-15', true],
  ['/account/resetPassword', true],
  ['/oauth2/authorize?state=CA&page=2', true],
  ['/login-history?of=2026', true],
  ['/shoes?key=red&code=DE#sizes', true],
  ['/verify/2026/rules.html', true],
  ['/reset/4711', false],
  ['/Magic-Link/aK9xQ2', false],
  ['/orders/8812344/confirmation', true],
  ['/u/550e8400-e29b-41d4-a716-446655440000/activate', false],
  ['/invite/550e8400-e29b-41d4-a716-446655440000', false],
  ['/activate/hRkPqLmWzTbNcXvJ', false],
  [`/files/${body}${body}`, false],
  ['/login?code=8213', false],
  ['/#/reset/aK9xQ2', false],
  ['/app#/settings/reset-password', true],
  ['/shop?code=8213', '/shop'],
  ['/shop?password=red#top', '/shop'],
  ['/cb#state=x&access_token=red', '/cb'],
])('of %s, the history keeps: %s', (path, kept) => {
  const whole = `https://x.test${path}`;
  expect(cleanAddress(whole)).toBe(
    typeof kept === 'string' ? `https://x.test${kept}` : kept ? whole : 'https://x.test/',
  );
});
