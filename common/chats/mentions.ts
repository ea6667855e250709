import { brief } from '../text/cut-text.ts';
import { foldText } from '../text/fold-text.ts';
import { unpartedSign } from '../text/unparted-sign.ts';

interface MentionCandidate {
  id: string;
  name: string;
  /** Of an agent. */
  role?: string;
}

const maxRole = 60;

/** An "@" inside an e-mail address names nobody. Chinese needs no blank before it. */
const atSign = /(?<![\p{Lu}\p{Ll}\p{N}._%+-])@/gu;
/** By a name's last letter and what follows. Chinese goes on without a blank, and Korean with the next whole syllable. */
const nameEnd = new RegExp(`^.?${unpartedSign}|^.(?![\\p{L}\\p{N}_])|^.[\u1100-\u115f]`, 'su');

/** By which an agent goes beside its namesakes: "Ida (Gardener)". */
export function nameAmongAlike({ name, role }: Omit<MentionCandidate, 'id'>): string {
  return role ? `${name.trim()} (${brief(role, maxRole)})` : name;
}

/**
 * The ids whose names follow an "@" in the text, in the order found. The longest name wins, and of a bare one that several share,
 * nobody knows whose it is: all of them are meant. `absent` are called only where no candidate is.
 */
export function mentionsIn(
  text: string,
  candidates: readonly MentionCandidate[],
  absent: readonly MentionCandidate[] = [],
): string[] {
  // Folding makes the usual sign of the wide one, which Chinese keyboards have.
  if (!/[@＠]/.test(text)) return [];
  const folded = foldText(text);
  const groups = [candidates, absent].map(foldedNames);
  const found = new Set<string>();
  for (const { index } of folded.matchAll(atSign)) {
    const isNamed = ({ name }: MentionCandidate) => {
      const end = index + 1 + name.length;
      const lastLetter = [...name].at(-1) ?? '';
      return folded.startsWith(name, index + 1) && nameEnd.test(lastLetter + folded.slice(end, end + 2));
    };
    const called = groups.map((names) => names.filter(isNamed)).find(({ length }) => length > 0) ?? [];
    for (const { id, name } of called) if (name === called[0]?.name) found.add(id);
  }
  return [...found];
}

/** The longest first. */
function foldedNames(candidates: readonly MentionCandidate[]): MentionCandidate[] {
  return candidates
    .flatMap((one) => (one.role ? [one, { ...one, name: nameAmongAlike(one) }] : one))
    .map(({ id, name }) => ({ id, name: foldText(name.trim()) }))
    .filter(({ name }) => name)
    .sort((a, b) => b.name.length - a.name.length);
}

export function ownerMentionNames(profileName: string | undefined): string[] {
  return [...new Set([profileName?.trim() ?? '', 'CEO', 'Human', 'You'])].filter(Boolean);
}
