// Two devices show one draft, and one of them sends it while the other has added to it. What is sent leaves the other's
// composer, or it would go out a second time.

import { isLineOfDraft, sentMark } from '../../../../common/chats/draft-line.ts';
import { isSentIn } from '../../../../common/records/message.ts';
import { isOwnLine, isSending, type Line, newestSeq } from '../lines/line.ts';
import { linesLoaded, linesOf } from '../lines/lines-store.ts';
import type { Draft } from './draft.ts';

type Words = Pick<Draft, 'text' | 'attachments'>;

/** What the runtime has held of a draft, and other devices may show. */
export interface SharedState {
  mark: string;
  /** The number of the chat's newest line then: whatever came later may be this draft. */
  seq: number;
}

const maxShared = 50;

export function withShared(shared: readonly SharedState[], chatId: string, draft: Words): readonly SharedState[] {
  const lines = linesOf(chatId);
  const isBlank = !draft.text.trim() && draft.attachments.length === 0;
  const mark = sentMark(draft);
  if (isBlank || shared.at(-1)?.mark === mark || (lines.length === 0 && !linesLoaded(chatId))) return shared;
  return [...shared, { mark, seq: newestSeq(lines) }].slice(-maxShared);
}

/**
 * The newest line that another device has made of the draft: by its id, or, where an older app has sent it, of one of these
 * states. `sentHere` learns which lines are this page's.
 */
export function lineSentElsewhere(
  lines: readonly Line[],
  { id, shared }: { id?: string; shared: readonly SharedState[] },
  sentHere: Set<string>,
): Words | undefined {
  for (const line of lines.toReversed()) {
    if (isSending(line)) sentHere.add(line.id);
    else if (!shared.some(({ seq }) => seq < line.seq)) return undefined;
    else if (isOwnLine(line) && !sentHere.has(line.id)) {
      const sent = { text: line.body, attachments: line.attachments };
      if (id && isLineOfDraft(line.id, id)) return sent;
      const mark = sentMark(sent);
      if (shared.some((state) => state.mark === mark && state.seq < line.seq)) return sent;
    }
  }
  return undefined;
}

/** What was added to the words that were sent. Nothing where they were changed. */
export function restOf(draft: Words, sent: Words): Words | undefined {
  const [text, words] = [draft.text.trimStart(), sent.text.trim()];
  const rest = text.slice(words.length);
  const goesOnInWord = words !== '' && /^[\p{L}\p{N}]/u.test(rest);
  if (!text.startsWith(words) || goesOnInWord) return undefined;
  const attachments = draft.attachments.filter((file) => !isSentIn(sent.attachments, file));
  const isOther = !words && attachments.length === draft.attachments.length;
  return isOther ? undefined : { text: rest.trimStart(), attachments };
}
