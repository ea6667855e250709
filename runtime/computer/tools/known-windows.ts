import type { WindowRecord } from '../../../common/desktop/hands.ts';
import { ownProgram } from '../../../common/desktop/own-page.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { brief } from '../../../common/text/cut-text.ts';
import type { NamedFacts } from '../../security/gate/yes.ts';
import { isBrowser } from '../../security/programs.ts';
import type { Services } from '../../services.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { AppWindow } from '../../tools/tool-definition.ts';

/** The windows of this PC as agents saw them last, the upper ones first. */
const known = new WeakMap<object, WindowRecord[]>();

export async function listWindows({
  services,
  signal,
}: Pick<ToolContext, 'services' | 'signal'>): Promise<WindowRecord[]> {
  const listed = await services.computer.windows({ signal });
  // Our page counts as ours in whatever browser it stands.
  const windows = listed.map((window) => (window.app ? { ...window, process: ownProgram } : window));
  known.set(services.computer, windows);
  return windows;
}

/** Without a number, the one in front. */
export function knownWindow({ computer }: Pick<Services, 'computer'>, hwnd?: number): WindowRecord | undefined {
  const windows = known.get(computer) ?? [];
  if (hwnd !== undefined) return windows.find((window) => window.hwnd === hwnd);
  return windows.find(({ foreground }) => foreground) ?? windows[0];
}

/** Those that a picture of the whole screen can show, without this app. */
export function windowsOnScreen({ computer }: Pick<Services, 'computer'>): WindowRecord[] {
  return (known.get(computer) ?? []).filter(({ app, minimized }) => !app && !minimized);
}

export function programsOnScreen(services: Pick<Services, 'computer'>): string[] {
  return [...new Set(windowsOnScreen(services).map(({ process }) => process))].sort();
}

export function knownWindowTitled({ computer }: Pick<Services, 'computer'>, part: string): WindowRecord | undefined {
  return known.get(computer)?.find((window) => isTitled(window, part));
}

/** As questions call it. A title is the program's or a website's, and must not end its quote to name another program. */
export function windowName({ title = '', process = '' }: Partial<WindowRecord> = {}): string {
  return `Window "${brief(title, 80).replaceAll('"', "'")}" of ${process || 'a program'}`;
}

/** A program's window as the person's yes is for it: not for its file dialog, nor for another document. */
export function appWindow({ process, hwnd, title }: WindowRecord): AppWindow {
  const [, file] = (!isBrowser(process) && /^\W*(.+?\.\p{L}\w{0,4})(?![\w.])/u.exec(title)) || [];
  return { app: process, window: { hwnd, ...(file && { file }) } };
}

/** What a question names of a window, and the step has to find again. */
export function namesOf(window: WindowRecord | undefined): NamedFacts {
  return { app: window?.process, where: windowName(window), window: window?.hwnd };
}

export function throwNoWindow(hwnd: number): never {
  throw new OstrelError('not_found', `There is no window ${hwnd}. I list the windows again with computer.windows.`);
}

export function otherWindowError(): OstrelError {
  return new OstrelError(
    'conflict',
    'Another window came to the front since this step was asked for, so nothing was done. I look at computer.windows and take the step again.',
  );
}

export function isTitled({ title }: Pick<WindowRecord, 'title'>, part: string): boolean {
  return title.toLowerCase().includes(part.toLowerCase());
}

/**
 * Goes through steps that are still to come, on the screen as they will find it: a window that `raise` brings forward
 * lies on top for the rest of the plan alone.
 */
export function planOnScreen<Plan>(
  { computer }: Pick<Services, 'computer'>,
  plan: (raise: (hwnd: number | undefined) => void) => Plan,
): Plan {
  const now = known.get(computer);
  if (!now) return plan(() => {});
  try {
    return plan((hwnd) => {
      const windows = known.get(computer) ?? [];
      const raised = windows.find((window) => window.hwnd === hwnd);
      if (!raised) return;
      const below = windows.filter((window) => window !== raised).map((window) => ({ ...window, foreground: false }));
      known.set(computer, [{ ...raised, foreground: true, minimized: false }, ...below]);
    });
  } finally {
    known.set(computer, now);
  }
}

/** What would get a click there: nothing where no window is, and the one in front while none is known. */
export function knownWindowsAt({ computer }: Pick<Services, 'computer'>, ...points: Point[]): (number | undefined)[] {
  const windows = known.get(computer);
  return windows ? points.flatMap((point) => topmostAt(windows, point)?.hwnd ?? []) : [undefined];
}

/** `windows`: the upper ones first. */
export function topmostAt<Window extends Pick<WindowRecord, 'rect' | 'minimized'>>(
  windows: readonly Window[],
  at: Point,
): Window | undefined {
  return windows.find(({ rect, minimized }) => {
    const [x, y, width, height] = rect ?? [0, 0, 0, 0];
    return !minimized && at.x >= x && at.y >= y && at.x < x + width && at.y < y + height;
  });
}
