import { tabKeyCommand, zoomSteps } from '../../../common/desktop/tab-keys.ts';
import type { WebTabCommand, WebTabKey } from '../../../common/desktop/web-tab-record.ts';
import type { PressedKey, WebTab } from '../../platform/web-tabs.ts';
import { FeedbackKey, type KeyPress } from '../../window/keys/feedback-key.ts';

interface Parts {
  isMac: boolean;
  /** To the app's page. */
  send(channel: string, value: unknown): void;
  /** The keys go to the app's own page from now on. */
  focusApp(): void;
  /** They come back to the website after a menu. */
  lendKeys(id: string): void;
  run(command: WebTabCommand): void;
}

interface KeyTab {
  id: string;
  space?: string;
  tab: WebTab;
}

/** Each ends in a field of the app's page. */
const typingNext = ['new-tab', 'address', 'find', 'history'];

/** The app's own keys work while a website has the keyboard. */
export class TabKeys {
  readonly #feedback: FeedbackKey;
  #held = '';

  constructor(private readonly parts: Parts) {
    this.#feedback = new FeedbackKey(parts.isMac);
  }

  /** Whether the page is not to get it. */
  press({ id, space, tab }: KeyTab, { key, ctrl, shift, alt, meta, phase }: PressedKey): boolean {
    const { isMac, send, focusApp, lendKeys, run } = this.parts;
    const isDown = phase === 'down';
    const press: KeyPress = {
      type: isDown ? 'keydown' : 'keyup',
      key,
      code: '',
      repeat: isDown && this.#held === key,
      shiftKey: shift,
      ctrlKey: ctrl,
      altKey: alt,
      metaKey: meta,
    };
    this.#held = isDown ? key : '';
    const feedback = this.#feedback.step(press);
    if (feedback) {
      if (feedback !== 'swallow') send('feedback:key', feedback);
      // Not before: the page would see no release.
      if (feedback === 'up') focusApp();
      return true;
    }
    if (isDown && shift && !alt && (isMac ? meta : ctrl) && key.toLowerCase() === 'l') {
      lendKeys(id);
      send('workspace-browser:key', { id, action: 'fill-login' } satisfies WebTabKey);
      return true;
    }
    const found = tabKeyCommand(press, isMac, tab.state.loading);
    if (!found) return false;
    const { command } = found;
    const step = zoomSteps[command];
    if (found.for === 'app') {
      if (command === 'history') lendKeys(id);
      if (typingNext.includes(command)) focusApp();
      send('workspace-browser:key', { id, action: command } satisfies WebTabKey);
    } else if (found.for === 'host') {
      lendKeys(id);
      focusApp();
      send('workspace-browser:press', { key: command, ctrlKey: !meta, metaKey: meta });
    } else if (step !== undefined) run({ action: 'zoom', id, step });
    else if (command === 'reopen') run({ action: 'reopen', space: space ?? 'global' });
    else run({ action: command, id } as WebTabCommand);
    return true;
  }
}
