import { asObject } from '../../../common/json.ts';
import { Tab } from './tab.ts';

/** Runs a script in each frame of a page, before the frame's own and out of its reach. */
export async function watchFrames(tab: Tab, source: string): Promise<void> {
  // The browser shows a frame of another site as a page of its own, which waits here until it is resumed.
  tab.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
    const frame = Tab.attached(tab.browser, String(asObject(targetInfo).targetId), String(sessionId));
    void watchFrames(frame, source).catch(() => {});
    void frame.call('Runtime.runIfWaitingForDebugger').catch(() => {});
  });
  const onlyFrames = [{ type: 'iframe' }, { exclude: true }];
  const early = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true, filter: onlyFrames };
  await Promise.all([
    tab.call('Page.enable'),
    tab.call('Page.addScriptToEvaluateOnNewDocument', { source, worldName: 'tamsel-keys' }),
    tab.call('Target.setAutoAttach', early),
  ]);
}
