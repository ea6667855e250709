import type { LiveInput } from '../browser/live-input.ts';
import { is } from '../fields/is.ts';
import type { PageMove, PulledView, SideTabState } from '../records/live-view.ts';
import { partOfFrame, pulling } from './browser.ts';
import { method, type Ok, reading } from './method.ts';

/** Its taker checks it: "web-…". */
const tab = is.anything<string>();
/** The PC whose window holds the tab; this one by default. */
const device = is.id.maybe();

/** The websites in the side pane of a PC's window, seen and used from elsewhere. */
export const sideMethods = {
  'side.pull': reading<PulledView<SideTabState>>().takesOnly("One state or frame of a tab of the PC's side pane.", {
    tab,
    device,
    ...pulling,
    view: is.object<{ width: number; height: number }>().maybe(),
  }),
  'side.pullPart': reading<{ data: string }>().takesOnly('A part of a large frame.', { tab, device, ...partOfFrame }),
  'side.input': method<Ok>().takesOnly('A click, a key or typed text in a tab of the side pane.', {
    tab,
    device,
    input: is.anything<LiveInput>(),
  }),
  'side.nav': method<Ok>().takesOnly(
    'An address, back, forward, reload or a dialog answer in a tab of the side pane.',
    {
      tab,
      device,
      url: is.anything<string>(),
      action: is.anything<PageMove>(),
      dialog: is.anything<'accept' | 'dismiss'>(),
    },
  ),
  'side.open': method<Ok & { tab?: string }>().takesOnly("Opens a page in a new tab of the PC's own pane.", {
    url: is.text(4000),
    device,
  }),
};
