import type { EachField } from '../../../common/columns.ts';
import { OstrelError } from '../../../common/errors.ts';
import { mediaMethods } from '../../../common/methods/media.ts';
import type { ParamsOf } from '../../../common/methods/methods.ts';
import { callingAgentId } from '../../../common/rpc.ts';
import { notInLibraryText } from '../../media/library/media-library.ts';
import type { RpcContext } from '../../server/rpc/rpc-context.ts';
import { fileUsesForAgent } from '../../visibility/records-for-others.ts';
import { signerOfCall } from '../callers/who-calls.ts';
import { type Handler, registrar } from '../registrar.ts';

const listLibrary: Handler<'media.list'> = (filter, { services, scope }) => {
  const agentId = callingAgentId(scope);
  return services.media.library.list({ ...filter }, agentId ? { kind: 'agent', id: agentId } : undefined);
};

const describeMedia: Handler<'media.describe'> = ({ fileId, description, tags }, context) => {
  const seen = seenByCallingAgent(context, fileId);
  const change = { description, tags } satisfies EachField<Omit<ParamsOf<'media.describe'>, 'fileId'>>;
  const row = context.services.media.library.describe(fileId, change, signerOfCall(context));
  return seen ? { ...row, conversationId: seen.conversationId, name: seen.name } : row;
};

const keepMedia: Handler<'media.keep'> = ({ fileId }, context) => {
  seenByCallingAgent(context, fileId);
  context.services.media.library.keep(fileId);
  return { ok: true };
};

const getThumbnail: Handler<'media.thumb'> = ({ fileId }, context) => {
  seenByCallingAgent(context, fileId);
  return context.services.media.thumb(fileId);
};

const getMediaUses: Handler<'media.uses'> = ({ fileId }, context) => {
  const { media, chats } = context.services;
  const seen = seenByCallingAgent(context, fileId);
  const uses = media.uses(fileId);
  if (!seen || uses.messages.every(({ conversationId }) => chats.isMember(conversationId, seen.agentId))) return uses;
  return fileUsesForAgent(uses);
};

const deleteMediaFile: Handler<'media.delete'> = ({ fileId, messageIds }, context) => {
  seenByCallingAgent(context, fileId);
  context.services.media.delete(fileId, { messageIds });
  return { ok: true };
};

/** An agent that calls these with `ot` gets what its media tools would give it, and no more. */
export const registerMediaRpc = registrar(mediaMethods, {
  'media.list': { agent: 'open', run: listLibrary },
  'media.describe': { agent: 'open', run: describeMedia },
  'media.keep': { agent: 'open', run: keepMedia },
  'media.thumb': { agent: 'open', run: getThumbnail },
  'media.uses': { agent: 'open', secure: true, run: getMediaUses },
  'media.delete': { agent: 'open', secure: true, run: deleteMediaFile },
});

/** Nothing when no agent calls. A file hidden from the agent reads like one that is not there. */
function seenByCallingAgent({ services, scope }: RpcContext, fileId: string) {
  const agentId = callingAgentId(scope);
  if (!agentId) return undefined;
  const row = services.media.library.openTo(fileId, agentId);
  if (!row) throw new OstrelError('not_found', notInLibraryText);
  return { ...row, agentId };
}
