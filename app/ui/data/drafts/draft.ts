import type { MessageLevel } from '../../../../common/chats/line-levels.ts';
import type { EachField } from '../../../../common/columns.ts';
import type { DictationMarks } from '../../../../common/dictation/marks.ts';
import type { Sent } from '../../../../common/methods/methods.ts';
import type { Attachment, Speech } from '../../../../common/records/message.ts';

/** What the runtime keeps of an unsent line, and the person's other devices show. */
export interface SavedDraft {
  text: string;
  attachments: Attachment[];
  /** Ids of the secrets handed over with the line. */
  secrets: string[];
}

/** What stays in this page. The level, the quote and the places of pasted words outlast it in its browser (`drafts.ts`). */
interface PageDraft {
  level: MessageLevel;
  replyTo?: string;
  marks?: DictationMarks;
  /** The texts that were pasted into it. */
  pasted?: string[];
  /** The text was spoken. */
  speech?: Speech;
  /** What answers this one line, when the person chose it. */
  choice?: Pick<Sent<'messages.send'>, 'model' | 'effort' | 'pin'>;
}

export type Draft = SavedDraft & PageDraft;

export const emptyDraft: Draft = { text: '', attachments: [], level: 'normal', secrets: [] };

export function hasContent({ text, attachments, secrets }: SavedDraft): boolean {
  return text.trim() !== '' || attachments.length > 0 || secrets.length > 0;
}

/** A line that comes back returns whole; behind what was typed meanwhile, if anything was. */
export function withLineBack(typed: Draft, line: Draft): Draft {
  const { text, attachments, level, secrets, replyTo, marks, pasted = [], speech, choice } = line;
  if (!hasContent(typed))
    return { text, attachments, level, secrets, replyTo, marks, pasted, speech, choice } satisfies EachField<Draft>;
  return {
    ...typed,
    text: [typed.text, text].filter(Boolean).join('\n\n'),
    attachments: [...typed.attachments, ...attachments],
    secrets: [...typed.secrets, ...secrets],
    pasted: [...(typed.pasted ?? []), ...pasted],
  };
}
