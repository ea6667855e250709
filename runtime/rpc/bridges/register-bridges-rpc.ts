import { isPrivateTelegramChat } from '../../../common/bridges/telegram-forms.ts';
import { bridgeMethods } from '../../../common/methods/bridges.ts';
import type { AgentNeed } from '../../security/agent-need.ts';
import { noteOpenedWay } from '../callers/opened-ways.ts';
import { registrar } from '../registrar.ts';
import { connectTelegram } from './connect-telegram.ts';

/** Agents have a tool for private chats, which asks about the account by its name. */
const ownPrivateChat: AgentNeed = ({ externalChatId }) =>
  isPrivateTelegramChat(String(externalChatId)) ? 'person' : 'accounts';

export const registerBridgesRpc = registrar(bridgeMethods, {
  'bridges.list': {
    agent: 'open',
    secure: true,
    run: ({ conversationId }, { extras }) => extras.bridges.list(conversationId),
  },
  'bridges.connectTelegram': { agent: ownPrivateChat, secure: true, run: connectTelegram },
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
    run({ id }, context) {
      const { bridges } = context.extras;
      const code = bridges.linkOwner(id);
      noteOpenedWay(context, id, bridges.require(id).conversationId);
      return code;
    },
  },
  'bridges.unlinkOwner': {
    agent: 'message',
    secure: true,
    run: ({ id }, { extras }) => extras.bridges.unlinkOwner(id),
  },
});
