import { asObject } from '../../../common/json.ts';
import { Tab } from './tab.ts';

/** Runs a script in each frame of a page, before the frame's own and out of its reach. */
export async function watchFrames(tab: Tab, source: string): Promise<void> {
  // The browser shows a frame of another site as a page of its own, which waits here until it is resumed.
  tab.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const { targetId, type } = asObject(targetInfo);
    const part = Tab.attached(tab.browser, String(targetId), String(sessionId));
    if (type === 'iframe') void watchFrames(part, source).catch(() => {});
    void part.call('Runtime.runIfWaitingForDebugger').catch(() => {});
  });
  // Workers and worklets wait as well, even those that a filter leaves out: nobody would ever resume them.
  const notPages = [{ type: 'page', exclude: true }, { type: 'tab', exclude: true }, {}];
  const early = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: notPages };
  await Promise.all([
    tab.call('Page.enable'),
    tab.call('Page.addScriptToEvaluateOnNewDocument', { source, worldName: 'tamsel-keys' }),
    tab.call('Target.setAutoAttach', early),
  ]);
}
