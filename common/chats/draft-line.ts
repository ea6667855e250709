// Several devices may show one draft, and each can send it. The id of its line is made of the draft's id and the words
// that are sent: the same words of one draft are one line, wherever they come from, and other words another one.

import { newId } from '../ids.ts';
import type { Attachment } from '../records/message.ts';
import { fnvKey } from '../text/fnv.ts';
import { draftMark } from './draft-mark.ts';

interface Words {
  text: string;
  attachments: readonly Attachment[];
}

/** Also the beginning of its line's id. */
export function newDraftId(): string {
  return newId('msg');
}

export function draftLineId(draftId: string, words: Words): string {
  return draftId + fnvKey(sentMark(words));
}

export function isLineOfDraft(lineId: string, draftId: string): boolean {
  return lineId.startsWith(draftId);
}

/** What was added to a draft that is sent is a draft of its own: the same one on every device that shows it. */
export function draftIdOfRest(draftId: string, sent: Words): string {
  return `msg_${fnvKey(draftId + sentMark(sent))}${draftId.slice(-10)}`;
}

/** A line is sent without the blanks around it. */
export function sentMark({ text, attachments }: Words): string {
  return draftMark({ text: text.trim(), attachments });
}
