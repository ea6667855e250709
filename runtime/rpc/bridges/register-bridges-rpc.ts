import { isPrivateTelegramChat } from '../../../common/bridges/telegram-forms.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { bridgeMethods } from '../../../common/methods/bridges.ts';
import { noteOpenedWay } from '../../devices/company/opened-ways.ts';
import type { AgentNeed } from '../../security/agent-need.ts';
import { type Handler, registrar } from '../registrar.ts';

const connectTelegram: Handler<'bridges.connectTelegram'> = async (params, context) => {
  const { botToken, secretId } = params;
  if ((botToken === undefined) === (secretId === undefined))
    rejectParam('botToken', 'either a bot token or a secretId');
  const { externalChatId, conversationId } = params;
  const bridge = await context.extras.bridges.connectTelegram({ conversationId, externalChatId, botToken, secretId });
  noteOpenedWay(context.services, bridge.id, bridge.conversationId);
  return bridge;
};

/** Agents have a tool for private chats, which asks about the account by its name. */
const ownPrivateChat: AgentNeed = ({ externalChatId }) =>
  isPrivateTelegramChat(String(externalChatId)) ? 'person' : 'accounts';

export const registerBridgesRpc = registrar(bridgeMethods, {
  'bridges.list': {
    agent: 'open',
    secure: true,
    run: ({ conversationId }, { extras }) => extras.bridges.list(conversationId),
  },
  'bridges.connectTelegram': { agent: ownPrivateChat, secure: true, lasts: true, run: connectTelegram },
  'bridges.disconnect': {
    agent: 'message',
    secure: true,
    run({ id }, { extras }) {
      extras.bridges.disconnect(id);
      return { ok: true };
    },
  },
  // Whoever has the code can speak as the person.
  'bridges.linkOwner': {
    agent: 'person',
    secure: true,
    run({ id }, { services, extras: { bridges } }) {
      const code = bridges.linkOwner(id);
      noteOpenedWay(services, id, bridges.require(id).conversationId);
      return code;
    },
  },
  'bridges.unlinkOwner': {
    agent: 'message',
    secure: true,
    run: ({ id }, { extras }) => extras.bridges.unlinkOwner(id),
  },
});
