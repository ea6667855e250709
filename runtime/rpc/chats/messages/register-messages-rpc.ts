import { messageMethods } from '../../../../common/methods/messages.ts';
import { postExternalLine } from '../../external/post-external-line.ts';
import { registrar } from '../../registrar.ts';
import { postPersonLine } from '../colleagues/post-person-line.ts';
import { deleteMessage, editMessage } from './change-message.ts';
import { listMessages } from './list-messages.ts';
import { scheduleMessage, sendMessage } from './send-message.ts';
import { retryMessage, stopMessages } from './stop-and-retry.ts';

export const registerMessagesRpc = registrar(messageMethods, {
  'messages.list': { agent: 'open', script: true, person: 'member', external: true, run: listMessages },
  'messages.send': {
    agent: 'open',
    script: true,
    run: sendMessage,
    forPerson: postPersonLine,
    forExternal: postExternalLine,
  },
  'messages.edit': { agent: 'open', person: 'member', run: editMessage },
  'messages.delete': { agent: 'open', person: 'member', run: deleteMessage },
  'messages.stop': { agent: 'open', person: 'member', run: stopMessages },
  'messages.retry': { agent: 'open', run: retryMessage },
  'messages.schedule': { agent: 'open', script: true, words: ['body'], run: scheduleMessage },
});
