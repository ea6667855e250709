import { webAppMethods } from '../../../common/methods/web-app.ts';
import { registrar } from '../registrar.ts';
import { pushConfig, subscribeToPush, unsubscribeFromPush } from './web-app.ts';

export const registerWebAppRpc = registrar(webAppMethods, {
  'pwa.state': { agent: 'open', secure: true, run: (_, { services }) => services.pwa.state() },
  'pwa.enable': {
    agent: 'setup',
    secure: true,
    run: ({ enabled, bind }, { services }) => services.pwa.enable(enabled, bind ?? undefined),
  },
  'pwa.pushSubscribe': { agent: 'setup', run: subscribeToPush, forPerson: subscribeToPush },
  'pwa.pushConfig': { agent: 'open', run: pushConfig, forPerson: pushConfig },
  'pwa.pushUnsubscribe': { agent: 'setup', run: unsubscribeFromPush, forPerson: unsubscribeFromPush },
});
