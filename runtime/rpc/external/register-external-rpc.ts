import { externalMethods } from '../../../common/methods/external.ts';
import { registrar } from '../registrar.ts';
import { connectExternal } from './connect-external.ts';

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
