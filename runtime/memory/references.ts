import { isPersonTextLine } from '../../common/chats/line-rules.ts';
import { OstrelError } from '../../common/errors.ts';
import type { reasonKinds } from '../../common/methods/notes.ts';
import { brief, cutText } from '../../common/text/cut-text.ts';
import type { Services } from '../services.ts';
import type { KnowledgeItem } from './knowledge-service.ts';

type ReferenceKind = 'example' | (typeof reasonKinds)[number];

const labels: Record<ReferenceKind, string> = {
  example: 'Example',
  reason: 'Reason',
  goal: 'Goal',
  exception: 'Exception',
  style: 'Style',
};

/** Where a reference applies. */
interface Occasion {
  situation?: string;
  audience?: string;
}

interface Remembering extends Occasion {
  messageId: string;
  why?: string;
  whyKind?: (typeof reasonKinds)[number];
  keepExample?: boolean;
}

/** Keeps a person's own message as an example of how they write, and why. Done again, it replaces what it kept. */
export function rememberMessage({ chats, knowledge }: Services, input: Remembering, by: string): KnowledgeItem[] {
  const { messageId, why = '', whyKind = 'reason', keepExample = true } = input;
  const line = chats.requireMessage(messageId);
  if (!isPersonTextLine(line) || line.authorId !== by || !line.body.trim()) {
    throw new OstrelError('bad_request', 'Only your own text messages can be remembered.');
  }
  const entries: [ReferenceKind, string][] = keepExample ? [['example', line.body.trim()]] : [];
  if (why.trim()) entries.push([whyKind, why.trim()]);
  if (entries.length === 0) throw new OstrelError('bad_request', 'Say why, or keep the message as an example.');

  const place = { scope: 'reference', scopeId: by };
  const earlier = knowledge.list({ ...place, limit: 500 }).filter(({ source }) => source.ref === messageId);
  const source = { kind: 'message', ref: messageId, trusted: true };
  return entries.map(([kind, body]) => {
    const title = referenceTitle(kind, body, input);
    const kept = earlier.find((item) => item.title.startsWith(`${labels[kind]}:`));
    return kept
      ? knowledge.correct(kept.id, { title, body }, by)
      : knowledge.save({ ...place, kind: 'reference', title, body, source, createdBy: by });
  });
}

function referenceTitle(kind: ReferenceKind, text: string, { situation = '', audience = '' }: Occasion): string {
  const occasion = [situation.trim(), audience.trim() && `for ${audience.trim()}`].filter(Boolean).join(' ');
  return cutText(`${labels[kind]}: ${occasion || brief(text, 80)}`, 200);
}
