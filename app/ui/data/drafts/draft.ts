import type { Attachment, MessageLevel } from '../../../../common/records/message.ts';

export interface Draft {
  text: string;
  attachments: Attachment[];
  level: MessageLevel;
  /** Ids of the secrets handed over with the line. */
  secrets: string[];
  /** Stays in this page. */
  replyTo?: string;
}

export const emptyDraft: Draft = { text: '', attachments: [], level: 'normal', secrets: [] };

export function hasContent({ text, attachments, secrets }: Draft): boolean {
  return text.trim() !== '' || attachments.length > 0 || secrets.length > 0;
}

/** A line that comes back returns whole; behind what was typed meanwhile, if anything was. */
export function withLineBack(typed: Draft, { text, attachments, level, secrets, replyTo }: Draft): Draft {
  if (!hasContent(typed)) return { text, attachments, level, secrets, replyTo };
  return {
    ...typed,
    text: [typed.text, text].filter(Boolean).join('\n\n'),
    attachments: [...typed.attachments, ...attachments],
    secrets: [...typed.secrets, ...secrets],
  };
}
