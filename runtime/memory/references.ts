import { isPersonTextLine } from '../../common/chats/line-rules.ts';
import { OstrelError, throwBadRequest } from '../../common/errors.ts';
import { humanId } from '../../common/ids.ts';
import type { reasonKinds } from '../../common/methods/notes.ts';
import type { KnowledgeItem } from '../../common/records/knowledge.ts';
import { brief, cutText } from '../../common/text/cut-text.ts';
import type { Services } from '../services.ts';
import type { KnowledgeService } from './knowledge/knowledge-service.ts';

export type ReferenceKind = 'example' | 'correction' | (typeof reasonKinds)[number];

const labels: Record<ReferenceKind, string> = {
  example: 'Example',
  reason: 'Reason',
  goal: 'Goal',
  exception: 'Exception',
  style: 'Style',
  correction: 'Correction',
};

/** Where a reference applies. */
interface Occasion {
  situation?: string;
  audience?: string;
}

interface NewReference extends Occasion {
  kind: ReferenceKind;
  text: string;
  /** The person whose words these are; the owner, unless given. */
  subject?: string;
  messageId?: string;
  by: string;
}

interface Remembering extends Occasion {
  messageId: string;
  why?: string;
  whyKind?: (typeof reasonKinds)[number];
  keepExample?: boolean;
}

/** Keeps a person's own message as an example of how they write, and why. Done again, it replaces what it kept. */
export async function rememberMessage(
  { chats, knowledge, secrets }: Services,
  input: Remembering,
  by: string,
): Promise<KnowledgeItem[]> {
  const { messageId, why = '', whyKind = 'reason', keepExample = true } = input;
  const line = chats.requireMessage(messageId);
  if (!isPersonTextLine(line) || line.authorId !== by || !line.body.trim()) {
    throw new OstrelError('bad_request', 'Only your own text messages can be remembered.');
  }
  const entries: [ReferenceKind, string][] = keepExample ? [['example', line.body.trim()]] : [];
  if (why.trim()) entries.push([whyKind, why.trim()]);
  if (entries.length === 0) throw new OstrelError('bad_request', 'Say why, or keep the message as an example.');

  const references = await knowledge.list({ scope: 'reference', scopeId: by, limit: 500 });
  const earlier = references.filter(({ source }) => source.ref === messageId);
  return entries.map(([kind, text]) => {
    // Masked before the title is cut from it.
    const body = secrets.redact(text);
    const kept = earlier.find((item) => item.title.startsWith(`${labels[kind]}:`));
    return kept
      ? knowledge.correct(kept.id, { title: referenceTitle(kind, body, input), body }, by)
      : saveReference(knowledge, { ...input, kind, text: body, subject: by, by });
  });
}

export function saveReference(knowledge: KnowledgeService, reference: NewReference): KnowledgeItem {
  const { kind, subject = humanId, messageId, by } = reference;
  const body = reference.text.trim() || throwBadRequest('A reference needs text.');
  return knowledge.save({
    scope: 'reference',
    scopeId: subject,
    kind: 'reference',
    title: referenceTitle(kind, body, reference),
    body,
    source: messageId ? { kind: 'message', ref: messageId, trusted: true } : undefined,
    createdBy: by,
  });
}

function referenceTitle(kind: ReferenceKind, text: string, { situation = '', audience = '' }: Occasion): string {
  const occasion = [situation.trim(), audience.trim() && `for ${audience.trim()}`].filter(Boolean).join(' ');
  return cutText(`${labels[kind]}: ${occasion || brief(text, 80)}`, 200);
}
