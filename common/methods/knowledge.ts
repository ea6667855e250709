import { is } from '../fields/is.ts';
import { rejectParam } from '../fields/params.ts';
import {
  asKnowledgeKind,
  type FoundNote,
  type KnowledgeItem,
  type KnowledgePage,
  knowledgeKinds,
  knowledgeScopes,
} from '../records/knowledge.ts';
import { maxWritingReason } from '../written-limits.ts';
import { instantField } from './instant-field.ts';
import { method, reading, repeatable, skip } from './method.ts';

export const reasonKinds = ['reason', 'goal', 'exception', 'style'] as const;

export interface HistoryPurge {
  accountId: string;
  label: string;
  /** Whether the engine had anything to delete. */
  purged: boolean;
  /** The account's stored engine sessions that were dropped, so that its next turns start fresh. */
  renewed: number;
  message?: string;
}

const cursor = is
  .text(12)
  .map((text, key) => (/^\d{1,9}$/.test(text) ? Number(text) : rejectParam(key, 'the cursor from the previous page')));
const kinds = is
  .texts(7, 40)
  .map((names, key) =>
    names.map((name) => asKnowledgeKind(name) ?? rejectParam(key, `values from ${knowledgeKinds.join(', ')}`)),
  );

const noteIds = is.texts(5000, 1024);

const remark = (maxLength: number) => is.text(maxLength, { allowEmpty: true }).words().bounded().maybe();

export const knowledgeMethods = {
  'knowledge.list': reading<KnowledgePage>().takes('Pages through the memory notes, newest first.', {
    scope: is.oneOf(knowledgeScopes).maybe(),
    scopeId: is.text(200, { allowEmpty: true }).maybe(),
    kind: is.oneOf(knowledgeKinds).maybe(),
    kinds: kinds.maybe(),
    pinned: is.boolean.maybe(),
    cursor: cursor.maybe(),
    limit: is.integer(1, 200).maybe(),
    before: instantField.maybe(),
  }),
  'knowledge.search': reading<FoundNote[]>().takes('Finds the memory notes that hold all words, newest first.', {
    text: is.text(200).bounded(),
    limit: is.integer(1, 100).bounded().maybe(),
    skip,
  }),
  'knowledge.toShare': reading<KnowledgeItem[]>().takes(
    'Gives the notes from private chats that the owner may share with those for whom agents work, until they have answered.',
  ),
  'knowledge.share': repeatable().takesOnly(
    'Shares notes with all for whom agents work, and keeps others for turns of the owner.',
    { share: noteIds, keep: noteIds },
  ),
  'knowledge.forget': repeatable<{ ok: true; ids: string[] }>().takesOnly(
    "Forgets an item for good: every version, and what the agents' contexts hold of it.",
    {
      // A note's id is its path, and the person names files as they like.
      id: is.text(1024),
      confirm: is.boolean.maybe(),
    },
  ),
  'references.why': reading<{ why?: string }>().takes(
    'Gives the reason that is kept behind a message of the person; none where none is.',
    { messageId: is.id },
  ),
  'references.remember': method<KnowledgeItem[]>().takesOnly(
    "Keeps one of the person's own messages as an example of how they write, the reason behind it, or both.",
    {
      messageId: is.id,
      why: is.words(maxWritingReason, { allowEmpty: true }).bounded().maybe(),
      whyKind: is.oneOf(reasonKinds).maybe(),
      keepExample: is.boolean.maybe(),
      situation: remark(300),
      audience: remark(120),
    },
  ),
  'privacy.purgeProviderHistory': repeatable<HistoryPurge>().takesOnly(
    "Deletes the session histories of one of the app's own Claude Code accounts.",
    {
      accountId: is.id.unlisted(),
      confirm: is.boolean.maybe(),
    },
  ),
};
