// An agent rewrites its SYSTEM.md, also with what the owner told it alone. Turns for others go on with the text as it was, which the
// file keeps in a comment at its end: so it goes wherever the file goes, and no model reads it there.
import { withChangesOf } from '../../../common/text/merge-edits.ts';
import { foldedWords } from '../../../common/text/unparted-words.ts';
import type { Reader } from '../../visibility/readers.ts';

/**
 * An agent's instructions: no string, so that none copies, sends or shows by accident what the owner told the agent alone. A copy of
 * the agent takes them whole.
 */
export class AgentTexts {
  readonly #own: string;

  constructor(
    own: string,
    /** In force in turns for anybody but the owner. */
    readonly others = own,
    /** The owner has said that it stays so. */
    readonly isKept = false,
  ) {
    this.#own = own;
  }

  /** For the owner's pages, and for the agent itself while nobody else reads along. */
  forOwnerAlone(): string {
    return this.#own;
  }

  /** For what nobody but this reader is shown. */
  readBy({ isOwner }: Pick<Reader, 'isOwner'>): string {
    return isOwner ? this.#own : this.others;
  }
}

/**
 * Who changes the instructions. Agents do so by a tool (`AgentCore.write`), and as often in the file itself, which `SystemFile`
 * learns as it reads it (`#asWritten`): what follows a change of theirs follows both.
 */
export type Writer = 'owner' | 'others' | 'agent';

const opening = '<!-- Agents read this text instead when they work for others than the owner';
const untilShared = 'until the owner shares the one above';
const asChosen = 'as the owner chose';
const atEnd = new RegExp(`(?<!\\s)\\s*${opening}, (${untilShared}|${asChosen}):\\n(.*)\\n-->\\s*$`, 's');

export function textsIn(file: string): AgentTexts {
  const [comment = '', why, others = ''] = atEnd.exec(file) ?? [];
  const own = file.slice(0, file.length - comment.length);
  return comment ? new AgentTexts(own, others.replaceAll('-- >', '-->'), why === asChosen) : new AgentTexts(own);
}

export function textOfFile(texts: AgentTexts): string {
  const [own, { others, isKept }] = [texts.forOwnerAlone(), texts];
  if (own === others) return own;
  return `${own}\n\n${opening}, ${isKept ? asChosen : untilShared}:\n${others.replaceAll('-->', '-- >')}\n-->`;
}

/** What a person writes for some holds for the rest, too. Of what an agent writes, that does which tells them nothing new. */
export function rewritten(texts: AgentTexts, text: string, by: Writer): AgentTexts {
  const [own, { others, isKept }] = [texts.forOwnerAlone(), texts];
  if (by === 'others') return new AgentTexts(withChangesOf(own, [others, text]), text, isKept);
  if (by === 'owner') return new AgentTexts(text, withChangesOf(others, [own, text]), isKept);
  const tellsNothingNew = newsTest(others);
  if (tellsNothingNew(text)) return new AgentTexts(text);
  const told = withChangesOf(others, [own, text], (lines) => tellsNothingNew(lines.join('\n')));
  return new AgentTexts(text, told, isKept && newsTest(`${own}\n${others}`)(text));
}

/** Somebody wrote the file itself. */
export function rewrittenFile(before: string, after: string, by: 'owner' | 'agent'): string {
  const [old, written] = [textsIn(before), textsIn(after)];
  // Whoever takes the comment away, or writes in it, says what others read.
  const isTheirs = by === 'owner' && written.others !== old.others;
  return isTheirs ? after : textOfFile(rewritten(old, written.forOwnerAlone(), by));
}

function newsTest(known: string): (text: string) => boolean {
  const words = new Set(foldedWords(known));
  return (text) => foldedWords(text).every((word) => words.has(word));
}
