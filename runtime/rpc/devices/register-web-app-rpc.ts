import { webAppMethods } from '../../../common/methods/web-app.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { registrar } from '../registrar.ts';

export const registerWebAppRpc = registrar(webAppMethods, {
  'pwa.state': { agent: 'open', secure: true, run: () => refuseNotBuilt('pwa.state') },
  'pwa.enable': { agent: 'setup', secure: true, run: () => refuseNotBuilt('pwa.enable') },
  'pwa.pushSubscribe': { agent: 'setup', run: () => refuseNotBuilt('pwa.pushSubscribe') },
  'pwa.pushConfig': { agent: 'open', run: () => refuseNotBuilt('pwa.pushConfig') },
  'pwa.pushUnsubscribe': { agent: 'setup', run: () => refuseNotBuilt('pwa.pushUnsubscribe') },
});
