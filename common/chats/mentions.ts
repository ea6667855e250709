import { humanId } from '../ids.ts';
import type { Agent } from '../records/agent.ts';
import { brief } from '../text/cut-text.ts';
import { foldText } from '../text/fold-text.ts';
import { unpartedSign } from '../text/unparted-sign.ts';

/** Whom an "@" may name, by all that they are called. */
export interface Called {
  id: string;
  names: readonly string[];
}

const maxRole = 60;

/** An "@" inside an e-mail address names nobody. Chinese needs no blank before it. */
const atSign = /(?<![\p{Lu}\p{Ll}\p{N}._%+-])@/gu;
/** By a name's last letter and what follows. Chinese goes on without a blank, and Korean with the next whole syllable. */
const nameEnd = new RegExp(`^.?${unpartedSign}|^.(?![\\p{L}\\p{N}_])|^.[\u1100-\u115f]`, 'su');

/**
 * All that an agent is called: whoever says one of these means it, and nobody else may be called so. The whole record is asked for,
 * so that no caller leaves one out.
 */
export function calledBy({ name }: Agent): string[] {
  return [name];
}

/** By which an agent goes beside its namesakes: "Ida (Gardener)". */
export function nameAmongAlike({ name, role }: Agent): string {
  return role ? `${name.trim()} (${brief(role, maxRole)})` : name;
}

export function calledAgent(agent: Agent): Called {
  return { id: agent.id, names: [...calledBy(agent), nameAmongAlike(agent)] };
}

export function calledOwner(profileName: string | undefined): Called {
  return { id: humanId, names: [...new Set([profileName?.trim() ?? '', 'CEO', 'Human', 'You'])].filter(Boolean) };
}

/**
 * The ids whose names follow an "@" in the text, in the order found. The longest name wins, and of a bare one that several share,
 * nobody knows whose it is: all of them are meant. `absent` are called only where no candidate is.
 */
export function mentionsIn(text: string, candidates: readonly Called[], absent: readonly Called[] = []): string[] {
  // Folding makes the usual sign of the wide one, which Chinese keyboards have.
  if (!/[@＠]/.test(text)) return [];
  const folded = foldText(text);
  const groups = [candidates, absent].map(foldedNames);
  const found = new Set<string>();
  for (const { index } of folded.matchAll(atSign)) {
    const isNamed = ({ name }: { name: string }) => {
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
function foldedNames(candidates: readonly Called[]): { id: string; name: string }[] {
  return candidates
    .flatMap(({ id, names }) => names.map((name) => ({ id, name: foldText(name.trim()) })))
    .filter(({ name }) => name)
    .sort((a, b) => b.name.length - a.name.length);
}
