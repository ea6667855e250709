import type { WindowRecord } from '../../../common/desktop/hands.ts';
import type { Services } from '../../services.ts';
import type { ToolContext } from '../../tools/tool-context.ts';

type Known = Pick<WindowRecord, 'hwnd' | 'title' | 'process'>;

/** The windows of this PC as agents saw them last, the one in front first. */
const known = new WeakMap<object, Known[]>();

export async function listWindows({ services, signal }: Pick<ToolContext, 'services' | 'signal'>) {
  const windows = await services.computer.windows({ signal });
  const front = windows.filter(({ foreground }) => foreground);
  known.set(services.computer, [...front, ...windows.filter(({ foreground }) => !foreground)]);
  return windows;
}

/** Without a number, the one in front. */
export function knownWindow({ computer }: Pick<Services, 'computer'>, hwnd?: number): Known | undefined {
  const windows = known.get(computer) ?? [];
  return hwnd === undefined ? windows[0] : windows.find((window) => window.hwnd === hwnd);
}
