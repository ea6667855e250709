import { sessionMethods } from '../../../common/methods/session.ts';
import { registrar } from '../registrar.ts';
import { methodList, sessionInfo } from './session-info.ts';

export const registerSessionInfoRpc = registrar(sessionMethods, (registry) => ({
  'rpc.methods': { agent: 'open', script: true, run: (params) => methodList(registry, params) },
  'session.info': {
    agent: 'open',
    script: true,
    colleague: 'member',
    run: (_, context) => sessionInfo(registry, context),
  },
}));
