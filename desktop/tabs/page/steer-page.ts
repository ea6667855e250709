import type { WebTabCommand } from '../../../common/desktop/web-tab-record.ts';
import type { RuntimeClient } from '../../runtime/runtime-client.ts';
import { fillLogin } from '../login/fill-login.ts';
import type { TabWorkers } from '../person-tabs.ts';
import type { OpenPage } from './open-page.ts';

interface Parts {
  rpc: Pick<RuntimeClient, 'call'>;
  workers(): TabWorkers | undefined;
}

/** What is done to the tab, and not to its page, `WorkspaceBrowser` does itself. */
type TabAction =
  'list' | 'open' | 'reopen' | 'show' | 'focus' | 'hide' | 'close' | 'leave' | 'keep' | 'reveal' | 'allow-downloads';
type PageCommand = Exclude<WebTabCommand, { action: TabAction }>;

/** What the person does to a page with the window's own controls. */
export async function steerPage(page: OpenPage, command: PageCommand, { rpc, workers }: Parts): Promise<void> {
  const { tab, controls } = page;
  switch (command.action) {
    case 'back':
      return tab.go(-1);
    case 'forward':
      return tab.go(1);
    case 'reload':
    case 'hard-reload':
      return page.reload(command.action === 'hard-reload');
    case 'stop':
      return tab.stop();
    case 'devtools':
      return tab.toggleDeveloperTools();
    case 'copy':
    case 'paste':
      tab.focus();
      await tab.devtools.call('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command.action] });
      await tab.devtools.call('Input.dispatchKeyEvent', { type: 'keyUp' });
      return;
    case 'mute':
      return controls.toggleSound();
    case 'zoom':
      return controls.zoomBy(command.step);
    case 'find':
      return controls.find(command.text, command);
    case 'fill':
      return fillLogin(command, tab, rpc);
    case 'sign-in':
      return tab.signIn(command.login);
    case 'find-stop':
      return controls.stopFind();
    case 'pick':
      controls.isPicking = command.on && (await workers()?.pick(page.id, true)) === true;
      if (!command.on) await workers()?.pick(page.id, false);
      return;
    default:
      command satisfies never;
  }
}
