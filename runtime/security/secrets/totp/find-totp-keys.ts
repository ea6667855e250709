import { attempt } from '../../../../common/attempt.ts';
import { setupKeySeparators } from '../masking/spelling.ts';
import { parseTotpKey, type TotpParams } from './totp-key.ts';

interface TotpCandidate {
  text: string;
  /** Absent when it looks like a key and is none. */
  params?: TotpParams;
  link: boolean;
}

const twoFactorWords = [
  /authenticator|two[ -]?factor|\b(?:2fa|mfa|totp)\b|(?:2|two)-step|(?:setup|secret) key/i,
  /enter\b[^.\r\n]{0,30}\b(?:key|secret)\b[^.\r\n]{0,20}\bmanually/i,
  /manually enter\b[^.\r\n]{0,30}\b(?:key|secret)\b/i,
  /can(?:['’]?|no)t scan/i,
];

const gap = `[${setupKeySeparators}]{1,2}`;
const links = /otpauth:\/\/[^\s"'`<>)\]]*/gi;
const groupedKeys = keyPattern((symbol) => `${symbol}{4}(?:${gap}${symbol}{4}){3,31}(?:${gap}${symbol}{1,3})?`);
const ungroupedKeys = keyPattern((symbol) => `${symbol}{16,128}={0,6}`);

function keyPattern(shape: (symbol: string) => string): RegExp {
  return new RegExp(`(?<![\\p{L}\\p{N}])(?:${shape('[A-Z2-7]')}|${shape('[a-z2-7]')})(?![\\p{L}\\p{N}])`, 'gu');
}

function hasTwoFactorContext(text: string): boolean {
  return twoFactorWords.some((words) => words.test(text));
}

/** Links anywhere, bare keys only where two-factor is spoken of. For `masking`, a doubtful one in upper case counts. */
function findTotpCandidates(text: string, masking: boolean, context = ''): TotpCandidate[] {
  const candidate = (link: boolean) => (key: string) => ({ text: key, params: attempt(() => parseTotpKey(key)), link });
  const found = (text.match(links) ?? []).map(candidate(true));
  if (!hasTwoFactorContext(text) && !hasTwoFactorContext(context)) return found;

  const rest = text.replace(links, (link) => ' '.repeat(link.length));
  const countsAnyway = (key: string) => masking && key === key.toUpperCase();
  const grouped = (rest.match(groupedKeys) ?? []).filter((key) => countsAnyway(key) || !readsLikeWords(key));
  const ungrouped = (rest.match(ungroupedKeys) ?? []).filter((key) => countsAnyway(key) || /[2-7]/.test(key));
  return [...found, ...[...grouped, ...ungrouped].map(candidate(false))];
}

/** The valid keys of a text, once each, links first. */
export function findTotpKeys(text: string, context = ''): TotpParams[] {
  const keys = new Map<string, TotpParams>();
  for (const { params } of findTotpCandidates(text, false, context)) {
    if (params && !keys.has(params.base32)) keys.set(params.base32, params);
  }
  return [...keys.values()];
}

/** What to mask in a page that an agent reads, longest first. */
export function totpKeyTexts(text: string, context = ''): string[] {
  const texts = new Set(findTotpCandidates(text, true, context).map((candidate) => candidate.text));
  return [...texts].sort((a, b) => b.length - a.length);
}

function readsLikeWords(key: string): boolean {
  return !/[2-7]/.test(key) && key.split(/[^a-z]+/i).every((group) => /[aeiouy]/i.test(group));
}
