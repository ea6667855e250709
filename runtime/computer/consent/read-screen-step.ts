import type { WindowRecord } from '../../../common/desktop/hands.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { isCareful } from '../../consent/approve-step.ts';
import { joined } from '../../consent/screen-words.ts';
import type { StepFacts } from '../../consent/step-facts.ts';
import { paymentSight } from '../../consent/way-to-pay.ts';
import { isBrowser, isFileShortcut, isMail, keepsToItself, showsOthers } from '../../security/programs.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { topmostAt, windowName } from '../tools/known-windows.ts';
import type { ScreenCommit } from './approve-screen-step.ts';
import { siteIn, wholeWindow, windowFacts } from './window-facts.ts';

const mostBeside = 4;

/** What the step would touch, and what its window shows. */
export async function readScreenStep(
  context: ToolContext,
  { action, key, value, at, element, confirms }: ScreenCommit,
  windows: readonly WindowRecord[],
): Promise<Omit<StepFacts, 'action'>> {
  const { helper } = context.services.computer;
  const window = element ? windows.find(({ hwnd }) => hwnd === element.window) : windowAt(windows, at);
  const app = window?.process ?? '';
  const where = { where: windowName(window), window: window?.hwnd };
  const keeps = keepsToItself(app);
  if (key && isFileShortcut(key) && !isBrowser(app)) return where;

  const read = async (hwnd?: number) =>
    (await helper.call('tree', { hwnd, ...wholeWindow }, { signal: context.signal }).catch(() => undefined))?.nodes;
  const nodes = await read(element?.window ?? window?.hwnd);
  if (!nodes && element) return { ...where, role: 'button', name: element.name, claimsRole: true };
  if (!nodes) return keeps ? where : { ...where, unread: true };
  const others = window && !keeps ? besides(window, windows) : [];
  const beside = (await Promise.all(others.map(({ hwnd }) => read(hwnd)))).flatMap((one) => (one ? [one] : []));
  const typed = action === 'select' ? undefined : value;
  const about = {
    element,
    at,
    typed,
    careful: isCareful(context),
    keeps,
    showsOthers: showsOthers(app),
    isMail: isMail(app),
  };
  const alone = windowFacts(nodes, about);
  const together = windowFacts(nodes, { ...about, beside });
  // Else whatever changes in another window would take back the person's yes.
  const [pays, paysAlone] = [together, alone].map((one) => paymentSight(one) === 'shown');
  const facts = pays && !paysAlone ? together : alone;
  if (facts.unread && keeps) return where;
  const seller = joined([app || window?.title, isBrowser(app) ? (siteIn(nodes) ?? window?.title) : '']);
  return { ...facts, ...where, seller, ...(confirms && { role: 'button', name: 'confirm', unread: undefined }) };
}

/** The topmost there; without a point, the one in front. */
export function windowAt(windows: readonly WindowRecord[], at?: Point): WindowRecord | undefined {
  return at ? topmostAt(windows, at) : windows.find(({ foreground }) => foreground);
}

/** The other windows of a program that may say what a button here pays for. Of a browser, the one that opened it. */
function besides({ hwnd, pid, process, rect }: WindowRecord, windows: readonly WindowRecord[]): WindowRecord[] {
  const [x, y, width, height] = rect ?? [0, 0, 0, 0];
  const middle = { x: x + width / 2, y: y + height / 2 };
  const isBelow = (one: WindowRecord) =>
    one.rect && one.rect[2] * one.rect[3] > width * height && topmostAt([one], middle) !== undefined;
  const others = windows.filter((one) => one.hwnd !== hwnd && one.pid === pid && !one.minimized);
  return others.filter((one) => (isBrowser(process) ? isBelow(one) : !showsOthers(process))).slice(0, mostBeside);
}
