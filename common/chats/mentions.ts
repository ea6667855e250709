import { foldText } from '../text/fold-text.ts';

interface MentionCandidate {
  id: string;
  name: string;
}

// An "@" inside an e-mail address names nobody.
const atSign = /(?<![\p{L}\p{N}._%+-])@/gu;
const wordStart = /^[\p{L}\p{N}_]/u;

/** The ids whose names follow an "@" in the text, in the order found. The longest name wins. */
export function mentionsIn(text: string, candidates: readonly MentionCandidate[]): string[] {
  if (!text.includes('@')) return [];
  const folded = foldText(text);
  const names = candidates
    .map(({ id, name }) => ({ id, name: foldText(name.trim()) }))
    .filter(({ name }) => name)
    .sort((a, b) => b.name.length - a.name.length);
  const found = new Set<string>();
  for (const { index } of folded.matchAll(atSign)) {
    const named = names.find(({ name }) => {
      const end = index + 1 + name.length;
      return folded.startsWith(name, index + 1) && !wordStart.test(folded.slice(end, end + 2));
    });
    if (named) found.add(named.id);
  }
  return [...found];
}

export function ownerMentionNames(profileName: string | undefined): string[] {
  return [...new Set([profileName?.trim() ?? '', 'CEO', 'Human', 'You'])].filter(Boolean);
}
