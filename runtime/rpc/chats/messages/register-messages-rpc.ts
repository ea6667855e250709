import { messageMethods } from '../../../../common/methods/messages.ts';
import { postExternalLine } from '../../external/post-external-line.ts';
import { registrar } from '../../registrar.ts';
import { postColleagueLine } from '../colleagues/post-colleague-line.ts';
import { deleteMessage, editMessage } from './change-message.ts';
import { listMessages } from './list-messages.ts';
import { scheduleMessage, sendMessage } from './send-message.ts';
import { retryMessage, stopMessages } from './stop-and-retry.ts';

export const registerMessagesRpc = registrar(messageMethods, {
  'messages.list': { agent: 'open', script: true, colleague: 'member', external: true, run: listMessages },
  'messages.send': {
    agent: 'open',
    script: true,
    run: sendMessage,
    forColleague: postColleagueLine,
    forExternal: postExternalLine,
  },
  'messages.edit': { agent: 'open', colleague: 'member', run: editMessage },
  'messages.delete': { agent: 'open', colleague: 'member', run: deleteMessage },
  'messages.stop': { agent: 'open', colleague: 'member', run: stopMessages },
  'messages.retry': { agent: 'open', run: retryMessage },
  'messages.schedule': { agent: 'open', script: true, words: ['body'], run: scheduleMessage },
});
