import type { MessageLevel } from '../../../../common/chats/line-levels.ts';
import type { DictationMarks } from '../../../../common/dictation/marks.ts';
import type { Sent } from '../../../../common/methods/methods.ts';
import type { Attachment, Speech } from '../../../../common/records/message.ts';

export interface Draft {
  text: string;
  attachments: Attachment[];
  level: MessageLevel;
  /** Ids of the secrets handed over with the line. */
  secrets: string[];
  /** This and what follows stay in this page. */
  replyTo?: string;
  marks?: DictationMarks;
  /** The texts that were pasted into it. */
  pasted?: string[];
  /** The text was spoken. */
  speech?: Speech;
  /** What answers this one line, when the person chose it. */
  choice?: Pick<Sent<'messages.send'>, 'model' | 'effort' | 'pin'>;
}

export const emptyDraft: Draft = { text: '', attachments: [], level: 'normal', secrets: [] };

export function hasContent({ text, attachments, secrets }: Draft): boolean {
  return text.trim() !== '' || attachments.length > 0 || secrets.length > 0;
}

/** A line that comes back returns whole; behind what was typed meanwhile, if anything was. */
export function withLineBack(typed: Draft, line: Draft): Draft {
  const { text, attachments, level, secrets, replyTo, marks, pasted = [], speech, choice } = line;
  if (!hasContent(typed)) return { text, attachments, level, secrets, replyTo, marks, pasted, speech, choice };
  return {
    ...typed,
    text: [typed.text, text].filter(Boolean).join('\n\n'),
    attachments: [...typed.attachments, ...attachments],
    secrets: [...typed.secrets, ...secrets],
    pasted: [...(typed.pasted ?? []), ...pasted],
  };
}
