import type { SideTab } from './session/side-tab.ts';

/** Gives whether the document is there in time. */
export async function waitUntilLoaded(tab: SideTab, timeoutMs: number): Promise<boolean> {
  const isLoaded = () => tab.domReady && !tab.navigating;
  if (isLoaded()) return true;
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      stop();
      resolve(isLoaded());
    };
    const timer = setTimeout(end, timeoutMs).unref();
    const stop = tab.onEvent(() => {
      // A page that asks something first loads nothing until it has its answer.
      if (isLoaded() || tab.dialog) end();
    });
  });
}
