import { join } from 'node:path';
import { asObject } from '../../../common/json.ts';
import type { MenuPlace, WebTab, WebTabsOptions } from '../../../desktop/platform/web-tabs.ts';
import { tempFolder } from '../../support/temp-folder.ts';
import { openServedWindow } from './served-window.ts';

type PopUp = Parameters<WebTabsOptions['onPopUp']>[1] & { tab: WebTab };

/** The app's window with a text field, in which the person may open websites. Ctrl+L goes to that field. */
export async function playWebsites(display: string) {
  const folder = tempFolder();
  const page = '<body style="background:#336699"><textarea autofocus></textarea>';
  const { shell, window, gives } = await openServedWindow(
    display,
    { 'app.app.invalid/index.html': page },
    { LANGUAGE: 'de_AT' },
  );
  const popUps: PopUp[] = [];
  const menus: MenuPlace[] = [];
  const saved: string[] = [];
  const savers: (WebTab | undefined)[] = [];
  const zooms: number[] = [];
  const tabs = shell.webTabs(window, {
    profile: join(folder, 'websites'),
    onDownload({ tab, name, done }) {
      savers.push(tab);
      void done.then((how) => saved.push(`${how} ${name}`));
      return join(folder, name);
    },
    onPopUp: (tab, popUp) => void popUps.push({ ...popUp, tab }),
    onKey(_, { key, ctrl, phase }) {
      const isTaken = ctrl && key === 'l';
      if (isTaken && phase === 'down') window.focus();
      return isTaken;
    },
    onMenu: (_, place) => void menus.push(place),
    onZoom: (_, factor) => void zooms.push(factor),
  });
  return {
    tabs,
    shell,
    window,
    folder,
    popUps,
    menus,
    saved,
    savers,
    zooms,
    typedInApp: () => gives('document.activeElement.value'),
  };
}

/** What an expression gives in a website. */
export async function inPage(tab: WebTab | undefined, expression: string): Promise<unknown> {
  const options = { returnByValue: true, awaitPromise: true, userGesture: true };
  const answer = await tab?.devtools.call('Runtime.evaluate', { expression, ...options });
  return asObject(answer?.result).value;
}
