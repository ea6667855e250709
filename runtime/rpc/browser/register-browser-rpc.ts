import { browserMethods } from '../../../common/methods/browser.ts';
import { registrar } from '../registrar.ts';
import {
  listBrowsers,
  navigateBrowser,
  pullBrowser,
  pullBrowserPart,
  sendBrowserInput,
  subscribeBrowser,
  takeBrowserOver,
  unsubscribeBrowser,
} from './browser.ts';

const look = { agent: 'open', secure: true } as const;
const use = { agent: 'web', secure: true } as const;

export const registerBrowserRpc = registrar(browserMethods, {
  'browser.list': { ...look, run: listBrowsers },
  'browser.subscribe': { ...look, run: subscribeBrowser },
  'browser.unsubscribe': { ...look, run: unsubscribeBrowser },
  'browser.pull': { ...look, run: pullBrowser },
  'browser.pullPart': { ...look, run: pullBrowserPart },
  'browser.navigate': { ...use, run: navigateBrowser },
  'browser.input': { ...use, run: sendBrowserInput },
  'browser.takeover': { ...use, run: takeBrowserOver },
});
