import type { WindowRecord } from '../../../common/desktop/hands.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { isCareful } from '../../consent/approve-step.ts';
import { joined } from '../../consent/screen-words.ts';
import { showsPayment } from '../../consent/shown-payment.ts';
import type { StepFacts } from '../../consent/step-facts.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { topmostAt, windowName } from '../tools/known-windows.ts';
import type { ScreenCommit } from './approve-screen-step.ts';
import { isBrowser, isFileShortcut, keepsToItself, showsOthers } from './programs.ts';
import { siteIn, windowFacts } from './window-facts.ts';

export const wholeWindow = { depth: 40, maxNodes: 2000 };

/** What the step would touch in the window, and what that shows. */
export async function readScreenStep(
  context: ToolContext,
  { action, key, value, at, from, element, confirms }: ScreenCommit,
  window: WindowRecord | undefined,
  windows: readonly WindowRecord[],
): Promise<Omit<StepFacts, 'action'>> {
  const { helper } = context.services.computer;
  const app = window?.process ?? '';
  const where = { where: windowName(window), window: window?.hwnd };
  const keeps = keepsToItself(app);
  if (key && isFileShortcut(key) && !isBrowser(app)) return where;

  const read = async (hwnd?: number) =>
    (await helper.call('tree', { hwnd, ...wholeWindow }, { signal: context.signal }).catch(() => undefined))?.nodes;
  const nodes = await read(element?.window ?? window?.hwnd);
  if (!nodes && element) return { ...where, role: 'button', name: element.name, claimsRole: true };
  if (!nodes) return keeps ? where : { ...where, unread: true };
  const opener = window && openerOf(window, windows);
  const behind = (opener && (await read(opener.hwnd))) ?? [];
  const typed = action === 'select' ? undefined : value;
  const about = { element, typed, careful: isCareful(context), keeps, behind, showsOthers: showsOthers(app) };
  // What is slid to pay lies where the drag begins, and what is dropped goes to its end.
  const slid = from && windowAt(windows, from) === window && windowFacts(nodes, { ...about, at: from });
  const facts = slid && showsPayment(slid) ? slid : windowFacts(nodes, { ...about, at });
  if (facts.unread && keeps) return where;
  const seller = joined([app || window?.title, isBrowser(app) ? (siteIn(nodes) ?? window?.title) : '']);
  return { ...facts, ...where, seller, ...(confirms && { role: 'button', name: 'confirm', unread: undefined }) };
}

/** The topmost there; without a point, the one in front. */
export function windowAt(windows: readonly WindowRecord[], at?: Point): WindowRecord | undefined {
  return at ? topmostAt(windows, at) : windows.find(({ foreground }) => foreground);
}

/** A dialog lies on the larger window of its program that it was opened from. */
function openerOf({ hwnd, pid, rect }: WindowRecord, windows: readonly WindowRecord[]): WindowRecord | undefined {
  const [x, y, width, height] = rect ?? [0, 0, 0, 0];
  const middle = { x: x + width / 2, y: y + height / 2 };
  return windows.find((one) => {
    const isLarger = one.rect && one.rect[2] * one.rect[3] > width * height;
    return one.hwnd !== hwnd && one.pid === pid && isLarger && topmostAt([one], middle);
  });
}
