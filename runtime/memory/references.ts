import { isPersonTextLine } from '../../common/chats/line-rules.ts';
import { calledOwner } from '../../common/chats/mentions.ts';
import { OstrelError, throwBadRequest } from '../../common/errors.ts';
import { humanId, isPersonId } from '../../common/ids.ts';
import type { reasonKinds } from '../../common/methods/knowledge.ts';
import { meantBy } from '../../common/named.ts';
import type { KnowledgeItem } from '../../common/records/knowledge.ts';
import { messageMark, ownersMark } from '../../common/records/note-marks.ts';
import { brief, cutText } from '../../common/text/cut-text.ts';
import { quoted } from '../../common/text/wording.ts';
import { isHomeChat } from '../models/home/home-chats.ts';
import type { Services } from '../services.ts';
import { scopeFolder } from './folder/scopes.ts';
import type { KnowledgeService } from './knowledge/knowledge-service.ts';
import { type NoteEnd, nextNoteEnd } from './knowledge/note-end.ts';
import type { KnowledgeHit, KnowledgeQuery } from './search/knowledge-query.ts';
import { ownSource } from './words/said-by.ts';

export const referenceKinds = ['example', 'reason', 'goal', 'exception', 'style', 'correction'] as const;

export type ReferenceKind = (typeof referenceKinds)[number];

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

interface NewReference extends Occasion, Pick<KnowledgeItem, 'validFrom'> {
  validTo: NoteEnd;
  kind: ReferenceKind;
  text: string;
  /** The person whose words these are; the owner, unless given. */
  subject?: string;
  messageId?: string;
  /** Who may hear of it, when more than that message says so. */
  marks?: readonly string[];
  by: string;
  toldAtHome: boolean;
}

interface Remembering extends Occasion {
  messageId: string;
  why?: string;
  whyKind?: (typeof reasonKinds)[number];
  keepExample?: boolean;
}

/** Keeps a person's own message as an example of how they write, and why. Done again, it replaces what it kept. */
export async function rememberMessage(services: Services, input: Remembering, by: string): Promise<KnowledgeItem[]> {
  const { chats, knowledge, secrets } = services;
  const { messageId, why = '', whyKind = 'reason', keepExample = true } = input;
  const line = chats.requireMessage(messageId);
  if (!isPersonTextLine(line) || line.authorId !== by || !line.body.trim()) {
    throw new OstrelError('bad_request', 'Only your own text messages can be remembered.');
  }
  const toldAtHome = isHomeChat(services, line.conversationId);
  const entries: [ReferenceKind, string][] = keepExample ? [['example', line.body.trim()]] : [];
  if (why.trim()) entries.push([whyKind, why.trim()]);
  if (entries.length === 0) throw new OstrelError('bad_request', 'Say why, or keep the message as an example.');

  const earlier = await keptOf(services, messageId, by);
  return entries.map(([kind, text]) => {
    // Masked before the title is cut from it.
    const body = secrets.redact(text);
    const kept = earlier.find((item) => isOfKind(item, kind));
    return kept
      ? knowledge.correct(kept.id, { title: referenceTitle(kind, body, input), body }, by)
      : saveReference(knowledge, { ...input, kind, text: body, subject: by, by, toldAtHome, validTo: 'never' });
  });
}

/** The reason that the next one for this message would replace. */
export async function keptReason(services: Services, messageId: string, by: string): Promise<string | undefined> {
  return (await keptOf(services, messageId, by)).find((item) => isOfKind(item, 'reason'))?.body;
}

const keptOf = ({ knowledge }: Services, messageId: string, by: string) =>
  knowledge.list({ scope: 'reference', scopeId: by, messageId });

const isOfKind = ({ title }: KnowledgeItem, kind: ReferenceKind) => title.startsWith(`${labels[kind]}:`);

export function saveReference(knowledge: KnowledgeService, reference: NewReference): KnowledgeItem {
  const { kind, subject = humanId, messageId, by, toldAtHome, validFrom, validTo } = reference;
  const marks = reference.marks ?? [messageId ? messageMark(messageId) : ownersMark];
  const body = reference.text.trim() || throwBadRequest('A reference needs text.');
  return knowledge.save({
    scope: 'reference',
    scopeId: subject,
    kind: 'reference',
    title: referenceTitle(kind, body, reference),
    body,
    source: { kind: messageId ? 'message' : 'agent', ref: ownSource(messageId ?? by, marks), trusted: true },
    validFrom,
    validTo: nextNoteEnd(undefined, validTo, 0),
    createdBy: by,
    toldAtHome,
  });
}

/** Of the words of these people; without any, of everybody's. */
export function searchReferences(
  knowledge: KnowledgeService,
  { text, subjects, limit = 8, accepts }: Pick<KnowledgeQuery, 'text' | 'limit' | 'accepts'> & { subjects?: string[] },
): Promise<KnowledgeHit[]> {
  return knowledge.search({
    text,
    limit,
    accepts,
    scopes: ['reference'],
    folders: subjects?.map((id) => scopeFolder('reference', id)),
  });
}

/** The id of the person whom a name or an id means; the owner's for none. */
export function resolveColleague({ people, settings }: Services, given = ''): string {
  const value = given.trim();
  if (!value || value === humanId) return humanId;
  if (isPersonId(value)) return value;
  const owner = calledOwner(settings.get().profile.name).names.map((name) => ({ id: humanId, name }));
  const colleagues = people.list().filter(({ id, status }) => id !== humanId && status !== 'revoked');
  const meant = meantBy(value, [...owner, ...colleagues], ({ name }) => name);
  if (meant.is === 'one') return meant.thing.id;
  const why = meant.is === 'none' ? 'No colleague called' : 'More than one colleague is called';
  throw new OstrelError('not_found', `${why} ${quoted(value, 60)}${meant.is === 'none' ? '.' : ' – use their id.'}`);
}

function referenceTitle(kind: ReferenceKind, text: string, { situation = '', audience = '' }: Occasion): string {
  const occasion = [situation.trim(), audience.trim() && `for ${audience.trim()}`].filter(Boolean).join(' ');
  return cutText(`${labels[kind]}: ${occasion || brief(text, 80)}`, 200);
}
