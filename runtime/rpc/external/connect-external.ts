import { noteOpenedWay } from '../../devices/company/opened-ways.ts';
import { connectExternalAgent } from '../../org/external/connect-external-agent.ts';
import type { Handler } from '../registrar.ts';

export const connectExternal: Handler<'chats.connectExternal'> = (params, context) => {
  const connected = connectExternalAgent(context.services, { ...params });
  noteOpenedWay(context.services, connected.memberId, params.conversationId);
  return connected;
};
