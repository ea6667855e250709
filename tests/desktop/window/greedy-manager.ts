// A window manager that has each new window before anybody else, and is slow to let go of it, as on a busy PC: what its
// program has put elsewhere it brings back to the desktop, and frames it anew once it is shown there.
import x11, { type XEvent } from 'x11';
import { Desk, type Rect } from '../../../desktop/platform/x11/desk.ts';

const redirect = 0x100000;
const timesBroughtBack = 3;

const desk = await Desk.connect(process.env.DISPLAY ?? '');
const frames = new Set<number>();
const clients = new Map<number, { frame: number; broughtBack: number }>();

function take(window: number, { x, y, width, height }: Rect): void {
  const frame = desk.client.AllocID();
  frames.add(frame);
  clients.set(window, { frame, broughtBack: clients.get(window)?.broughtBack ?? 0 });
  desk.do('CreateWindow', frame, desk.root, x, y, width, height, 0, 0, 0, 0, { eventMask: redirect });
  desk.do('ChangeWindowAttributes', window, { eventMask: x11.eventMask.StructureNotify });
  desk.do('ReparentWindow', window, frame, 0, 0);
  desk.do('MapWindow', frame);
}

function letGo(window: number): void {
  const client = clients.get(window);
  if (!client || client.broughtBack === timesBroughtBack) return;
  client.broughtBack++;
  desk.do('UnmapWindow', window);
  desk.do('ReparentWindow', window, desk.root, 0, 0);
  desk.do('DestroyWindow', client.frame);
}

async function hear({ name, wid, parent = 0, overrideRedirect, ...event }: XEvent): Promise<void> {
  if (name === 'CreateNotify' && parent === desk.root && !overrideRedirect && !frames.has(wid)) take(wid, event);
  if (name === 'ReparentNotify' && parent !== desk.root && !frames.has(parent)) letGo(wid);
  if (name === 'MapRequest') {
    const {
      xPos: x,
      yPos: y,
      ...size
    } = await desk.ask<Record<'xPos' | 'yPos' | 'width' | 'height', number>>('GetGeometry', wid);
    if (parent === desk.root) take(wid, { x, y, ...size });
    desk.do('MapWindow', wid);
  }
  if (name === 'ConfigureRequest') {
    const frame = clients.get(wid)?.frame ?? wid;
    desk.do('MoveResizeWindow', frame, event.x, event.y, event.width, event.height);
    desk.do('ResizeWindow', wid, event.width, event.height);
  }
}
desk.onEvent((event) => void hear(event).catch(() => {}));
desk.do('ChangeWindowAttributes', desk.root, { eventMask: redirect | x11.eventMask.SubstructureNotify });
await desk.setProperty(desk.root, '_NET_SUPPORTED', 'ATOM', [await desk.atom('_NET_CURRENT_DESKTOP')]);
await desk.setProperty(desk.root, '_NET_CURRENT_DESKTOP', 'CARDINAL', [0]);
