// An agent rewrites its SYSTEM.md, also with what the owner told it alone. Turns for others go on with the text as it was, which the
// file keeps in a comment at its end: so it goes wherever the file goes, and no model reads it there.
import { withChangesOf } from '../../../common/text/merge-edits.ts';
import { foldedWords } from '../../../common/text/unparted-words.ts';

export interface AgentTexts {
  /** In force for the owner. */
  own: string;
  /** In force in turns for anybody else. */
  others: string;
  /** The owner has said that it stays so. */
  isKept?: boolean;
}

/** For whom a turn reads an agent's instructions. */
export type Reader = 'owner' | 'others';
export type Writer = Reader | 'agent';

const opening = '<!-- Agents read this text instead when they work for others than the owner';
const untilShared = 'until the owner shares the one above';
const asChosen = 'as the owner chose';
const atEnd = new RegExp(`(?<!\\s)\\s*${opening}, (${untilShared}|${asChosen}):\\n(.*)\\n-->\\s*$`, 's');

export function textsIn(file: string): AgentTexts {
  const [comment = '', why, others = ''] = atEnd.exec(file) ?? [];
  const own = file.slice(0, file.length - comment.length);
  return comment ? { own, others: others.replaceAll('-- >', '-->'), isKept: why === asChosen } : { own, others: own };
}

export function textOfFile({ own, others, isKept }: AgentTexts): string {
  if (own === others) return own;
  return `${own}\n\n${opening}, ${isKept ? asChosen : untilShared}:\n${others.replaceAll('-->', '-- >')}\n-->`;
}

/** What a person writes for some holds for the rest, too. Of what an agent writes, that does which tells them nothing new. */
export function rewritten({ own, others, isKept }: AgentTexts, text: string, by: Writer): AgentTexts {
  if (by === 'others') return { own: withChangesOf(own, [others, text]), others: text, isKept };
  if (by === 'owner') return { own: text, others: withChangesOf(others, [own, text]), isKept };
  const tellsNothingNew = newsTest(others);
  if (tellsNothingNew(text)) return { own: text, others: text };
  return {
    own: text,
    others: withChangesOf(others, [own, text], (lines) => tellsNothingNew(lines.join('\n'))),
    isKept: isKept && newsTest(`${own}\n${others}`)(text),
  };
}

/** Somebody wrote the file itself. */
export function rewrittenFile(before: string, after: string, by: 'owner' | 'agent'): string {
  const [old, { own, others }] = [textsIn(before), textsIn(after)];
  // Whoever takes the comment away, or writes in it, says what others read.
  const isTheirs = by === 'owner' && others !== old.others;
  return isTheirs ? after : textOfFile(rewritten(old, own, by));
}

function newsTest(known: string): (text: string) => boolean {
  const words = new Set(foldedWords(known));
  return (text) => foldedWords(text).every((word) => words.has(word));
}
