import { connectExternalAgent } from '../../org/external/connect-external-agent.ts';
import { noteOpenedWay } from '../callers/opened-ways.ts';
import type { Handler } from '../registrar.ts';

export const connectExternal: Handler<'chats.connectExternal'> = (params, context) => {
  const connected = connectExternalAgent(context.services, { ...params });
  noteOpenedWay(context, connected.memberId, params.conversationId);
  return connected;
};
