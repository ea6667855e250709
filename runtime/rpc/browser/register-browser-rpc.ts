import { browserMethods } from '../../../common/methods/browser.ts';
import { registrar } from '../registrar.ts';
import { listBrowsers, subscribeBrowser, unsubscribeBrowser, useBrowser } from './browser.ts';
import type { SharedBrowserMethod } from './browser-here.ts';

const look = { agent: 'open', secure: true } as const;
const use = { agent: 'web', secure: true } as const;
/** Agents have tools of their own, which ask before they send or pay. */
const personally = { agent: 'person', secure: true, lasts: false } as const;

function shared<Name extends SharedBrowserMethod>(name: Name) {
  return { run: useBrowser(name), forColleague: useBrowser(name) };
}

export const registerBrowserRpc = registrar(browserMethods, {
  'browser.list': { ...look, run: listBrowsers },
  'browser.subscribe': { ...look, run: subscribeBrowser },
  'browser.unsubscribe': { ...look, run: unsubscribeBrowser },
  'browser.pull': { ...look, ...shared('browser.pull') },
  'browser.pullPart': { ...look, ...shared('browser.pullPart') },
  'browser.navigate': { ...use, ...shared('browser.navigate') },
  'browser.input': { ...personally, ...shared('browser.input') },
  'browser.takeover': { ...personally, ...shared('browser.takeover') },
});
