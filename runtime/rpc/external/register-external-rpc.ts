import { externalMethods } from '../../../common/methods/external.ts';
import { registrar } from '../registrar.ts';
import { connectExternal } from './connect-external.ts';

export const registerExternalRpc = registrar(externalMethods, {
  'chats.connectExternal': { agent: 'setup', secure: true, run: connectExternal },
});
