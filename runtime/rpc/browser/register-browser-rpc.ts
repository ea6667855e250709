import { browserMethods } from '../../../common/methods/browser.ts';
import { refuseNotBuilt } from '../../not-built.ts';
import { registrar } from '../registrar.ts';

const look = (name: string) => ({ agent: 'open' as const, secure: true, run: () => refuseNotBuilt(name) });
const use = (name: string) => ({ agent: 'web' as const, secure: true, run: () => refuseNotBuilt(name) });

export const registerBrowserRpc = registrar(browserMethods, {
  'browser.list': look('browser.list'),
  'browser.subscribe': look('browser.subscribe'),
  'browser.unsubscribe': look('browser.unsubscribe'),
  'browser.pull': look('browser.pull'),
  'browser.pullPart': look('browser.pullPart'),
  'browser.navigate': use('browser.navigate'),
  'browser.input': use('browser.input'),
  'browser.takeover': use('browser.takeover'),
});
