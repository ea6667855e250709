import { secretHandlePattern } from '../secrets/secret-handles.ts';
import type { Span } from './replace-spans.ts';
import { type SecretPattern, secretPatterns } from './secret-patterns.ts';

export type FoundSecret = Span & Pick<SecretPattern, 'name' | 'kind'> & { value: string };

const minSecretChars = 16;
const handleScheme = 'secret://';

/** The secrets in a text, in order and without overlaps. Mini-app blocks are passed over unless `apps` is false. */
export function findSecrets(text: string, { apps = true } = {}): FoundSecret[] {
  const appBlocks = apps ? appFenceRanges(text) : [];
  const candidates = secretPatterns
    .flatMap(({ name, kind, pattern, chat }) =>
      Array.from(text.matchAll(chat ?? pattern), (match) => ({ ...rangeOf(match), value: match[0], name, kind })),
    )
    .filter((found) => looksSecret(found) && !endsInHandle(text.slice(Math.max(0, found.start - 140), found.start)))
    .filter(({ start }) => !appBlocks.some((block) => start >= block.start && start < block.end))
    .sort((a, b) => a.start - b.start || b.end - a.end);
  const taken: FoundSecret[] = [];
  for (const found of candidates) if (found.start >= (taken.at(-1)?.end ?? 0)) taken.push(found);
  return taken;
}

export function appFenceRanges(text: string): Span[] {
  return Array.from(text.matchAll(/((?<!`)`{3,}|(?<!~)~{3,})[ \t]*(?:ot-)?app\b.*?\1/gs), rangeOf);
}

export function insideSecretHandle(text: string, value: string): boolean {
  if (!value) return false;
  if (value.includes(handleScheme)) return true;
  return Array.from(text.matchAll(secretHandlePattern), rangeOf).some(({ start, end }) => {
    const overlap = value.length - 1;
    return text.slice(Math.max(0, start - overlap), end + overlap).includes(value);
  });
}

function looksSecret({ value, kind }: FoundSecret): boolean {
  return value.length >= minSecretChars && (kind === 'note' || (/\d/.test(value) && /[a-z]/i.test(value)));
}

function endsInHandle(text: string): boolean {
  return /secret:\/\/[\w-]*$/.test(text);
}

function rangeOf(match: RegExpExecArray): Span {
  return { start: match.index, end: match.index + match[0].length };
}
