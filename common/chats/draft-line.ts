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

export function newDraftId(): string {
  return newId('drf');
}

export function draftLineId(draftId: string, words: Words): string {
  return `${lineIdStart(draftId)}${sentMark(words).replace('.', '')}`;
}

export function isLineOfDraft(lineId: string, draftId: string): boolean {
  return lineId.startsWith(lineIdStart(draftId));
}

/** What was added to a draft that is sent is a draft of its own: the same one on every device that shows it. */
export function draftIdOfRest(draftId: string, sent: Words): string {
  const mark = sentMark(sent);
  return `drf_${[draftId + mark, mark + draftId].map((text) => fnvKey(text).padStart(7, '0')).join('')}`;
}

/** A line is sent without the blanks around it. */
export function sentMark({ text, attachments }: Words): string {
  return draftMark({ text: text.trim(), attachments });
}

function lineIdStart(draftId: string): string {
  return draftId.replace(/^drf_/, 'msg_');
}
