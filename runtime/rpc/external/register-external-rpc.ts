import { externalMethods } from '../../../common/methods/external.ts';
import { noteOpenedWay } from '../../devices/company/opened-ways.ts';
import { connectExternalAgent } from '../../org/external/connect-external-agent.ts';
import { type Handler, registrar } from '../registrar.ts';

const connectExternal: Handler<'chats.connectExternal'> = (params, context) => {
  const connected = connectExternalAgent(context.services, { ...params });
  noteOpenedWay(context.services, connected.memberId, params.conversationId);
  return connected;
};

export const registerExternalRpc = registrar(externalMethods, {
  'chats.connectExternal': {
    agent: 'setup',
    // What only posts may do no more than the script itself.
    script: ({ sendOnly, trusted }) => sendOnly === true && !trusted,
    secure: true,
    lasts: true,
    run: connectExternal,
  },
});
