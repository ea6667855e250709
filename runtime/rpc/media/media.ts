import { fileUsesForAgent } from '../../visibility/records-for-others.ts';
// An agent that calls these with `ot` gets what its media tools would give it, and no more.

import { OstrelError } from '../../../common/errors.ts';
import { humanId } from '../../../common/ids.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { notInLibraryText } from '../../media/library/media-library.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import type { Handler } from '../registrar.ts';

export const listLibrary: Handler<'media.list'> = (filter, { services, scope }) => {
  const agentId = callingAgentId(scope);
  return services.media.library.list({ ...filter }, agentId ? { kind: 'agent', id: agentId } : undefined);
};

export const describeMedia: Handler<'media.describe'> = ({ fileId, description, tags }, context) => {
  const seen = seenByCallingAgent(context, fileId);
  const row = context.services.media.library.describe(fileId, { description, tags }, seen?.agentId ?? humanId);
  return seen ? { ...row, conversationId: seen.conversationId, name: seen.name } : row;
};

export const keepMedia: Handler<'media.keep'> = ({ fileId }, context) => {
  seenByCallingAgent(context, fileId);
  context.services.media.library.keep(fileId);
  return { ok: true };
};

export const getThumbnail: Handler<'media.thumb'> = ({ fileId }, context) => {
  seenByCallingAgent(context, fileId);
  return context.services.media.thumb(fileId);
};

export const getMediaUses: Handler<'media.uses'> = ({ fileId }, context) => {
  const { media, chats } = context.services;
  const seen = seenByCallingAgent(context, fileId);
  const uses = media.uses(fileId);
  if (!seen || uses.messages.every(({ conversationId }) => chats.isMember(conversationId, seen.agentId))) return uses;
  return fileUsesForAgent(uses);
};

export const deleteMediaFile: Handler<'media.delete'> = ({ fileId, messageIds }, context) => {
  seenByCallingAgent(context, fileId);
  context.services.media.delete(fileId, { messageIds });
  return { ok: true };
};

/** Nothing when no agent calls. A file hidden from the agent reads like one that is not there. */
function seenByCallingAgent({ services, scope }: RpcContext, fileId: string) {
  const agentId = callingAgentId(scope);
  if (!agentId) return undefined;
  const row = services.media.library.openTo(fileId, agentId);
  if (!row) throw new OstrelError('not_found', notInLibraryText);
  return { ...row, agentId };
}
