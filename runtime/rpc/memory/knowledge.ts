import { dropUndefined } from '../../../common/columns.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { humanId } from '../../../common/ids.ts';
import { forgetEverywhere } from '../../memory/knowledge/forget-everywhere.ts';
import { shareNotes } from '../../memory/knowledge/share-notes.ts';
import { rememberMessage } from '../../memory/references.ts';
import { findNotesByWords } from '../../memory/search/find-by-words.ts';
import { personOfCall } from '../callers/person-of-call.ts';
import type { Handler } from '../registrar.ts';

export const listKnowledgePage: Handler<'knowledge.list'> = async (params, { services: { knowledge } }) => {
  const { cursor: offset = 0, limit = 50, ...filter } = params;
  const found = await knowledge.list({ ...filter, offset, limit: limit + 1 });
  return dropUndefined({
    items: found.slice(0, limit),
    next: found.length > limit ? String(offset + limit) : undefined,
    kinds: offset === 0 ? await knowledge.kinds() : undefined,
  });
};

export const searchKnowledge: Handler<'knowledge.search'> = ({ text, limit = 20, skip }, { services }) =>
  findNotesByWords(services, text, limit, skip);

export const shareKnowledge: Handler<'knowledge.share'> = (params, { services }) => {
  shareNotes(services, params);
  return { ok: true };
};

export const forgetKnowledge: Handler<'knowledge.forget'> = async (params, { services }) => {
  if (!params.confirm) rejectParam('confirm', 'true (forgetting deletes every version and cannot be undone)');
  return { ok: true, ids: await forgetEverywhere(services, params.id, humanId) };
};

export const rememberReference: Handler<'references.remember'> = (params, context) =>
  rememberMessage(context.services, { ...params }, personOfCall(context));

export const purgeProviderHistory: Handler<'privacy.purgeProviderHistory'> = (params, { services }) => {
  if (!params.confirm) rejectParam('confirm', 'true (deleting the provider history cannot be undone)');
  return services.retention.purgeProviderHistory(params.accountId);
};
