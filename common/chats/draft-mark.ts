import type { Attachment } from '../records/message.ts';
import { fnvKey } from '../text/fnv.ts';

/** Tells one unsent line from another. */
export function draftMark({ text, attachments }: { text: string; attachments: readonly Attachment[] }): string {
  return `${text.length}.${fnvKey(JSON.stringify([text, attachments.map(({ fileId }) => fileId)]))}`;
}
