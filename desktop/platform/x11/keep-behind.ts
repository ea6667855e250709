import { setTimeout as delay } from 'node:timers/promises';
import x11, { type XEvent } from 'x11';
import { secondMs } from '../../../common/time/durations.ts';
import { Desk } from './desk.ts';

const [noKeyboard, iconic, toManager] = [1, 3, 0x180000];
/** A browser that has just opened a window brings it forward twice. From then on it is the person who does. */
const settleMs = secondMs;
const maxTries = 500;
const pauseMs = 2;

/**
 * Window managers put a new window in front, where it takes what the person is typing. Those of browsers whose profile
 * lies in `folder` get no keyboard, and are minimised as they appear. Gives the function that ends this.
 */
export async function keepBehind(display: string, folder: string): Promise<() => void> {
  const desk = await Desk.connect(display);
  const hints = await desk.atom('WM_HINTS');
  const changeState = await desk.atom('WM_CHANGE_STATE');
  const fresh = new Set<number>();

  /** A browser writes its profile there a moment after it has made the window. */
  async function isFromFolder(window: number): Promise<boolean> {
    for (let tries = 0; tries < maxTries; tries++) {
      const name = await desk.text(window, 'WM_CLASS');
      if (name) return name.includes(`(${folder}/`);
      await delay(pauseMs);
    }
    return false;
  }

  async function hear({ name, wid, parent, overrideRedirect }: XEvent): Promise<void> {
    if (name === 'CreateNotify' && parent === desk.root && !overrideRedirect && (await isFromFolder(wid))) {
      fresh.add(wid);
      desk.do('ChangeWindowAttributes', wid, { eventMask: x11.eventMask.StructureNotify });
      await desk.setProperty(wid, 'WM_HINTS', 'WM_HINTS', [noKeyboard, 0, 0, 0, 0, 0, 0, 0, 0]);
    }
    if (name !== 'MapNotify' || !fresh.has(wid)) return;
    desk.do('SendClientMessage', desk.root, wid, changeState, 32, [iconic, 0, 0, 0, 0], toManager);
    setTimeout(() => {
      if (fresh.delete(wid)) desk.do('DeleteProperty', wid, hints);
    }, settleMs).unref();
  }

  desk.onEvent((event) => void hear(event).catch(() => {}));
  desk.do('ChangeWindowAttributes', desk.root, { eventMask: x11.eventMask.SubstructureNotify });
  return () => desk.close();
}
