import type { WindowRecord } from '../../../common/desktop/hands.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { WaitCondition } from '../../tools/waits/wait-condition.ts';
import { computerActor } from '../computer-actor.ts';
import { mayRead, sightOf, toldWindow } from '../sight/sight.ts';
import { askedOf } from './asked-windows.ts';
import { isNotFound } from './find-element.ts';
import { isTitled, listWindows, throwNoWindow } from './known-windows.ts';

const everyMs = 1000;

interface Awaited {
  /** Part of an element's name. */
  text?: string;
  /** Part of a window's title; with a text, the window to look in. */
  title?: string;
  window?: number;
}

/** Until a window is open, or shows an element. */
export function screenCondition(context: ToolContext, { text, title, window }: Awaited): WaitCondition {
  let unread: string | undefined;
  return {
    everyMs,
    instead: () => unread,
    async check(signal) {
      unread = undefined;
      // It may wait after the step of another tool.
      context.services.computer.activity.guard();
      const asking = { ...context, signal };
      const found = title ? (await listWindows(asking)).find((one) => isTitled(one, title)) : undefined;
      if (title && !found) return undefined;
      if (!text && found) {
        const { hwnd, process, title: told } = toldWindow(context, found);
        return `window ${hwnd}${told && ` "${told}"`} · ${process || 'unknown'}`;
      }
      if (!text) return undefined;
      const lines = await search(asking, text, found?.hwnd ?? window).catch((error) => {
        unread = whyUndescribed(error);
        if (unread || (window === undefined && isNotFound(error))) return undefined;
        throw error;
      });
      return lines?.text ? `\n${lines.text}` : undefined;
    },
  };
}

/** Until no element of the window is called so any more, or the window is gone. */
export function goneCondition(context: ToolContext, text: string, given?: number): WaitCondition {
  let window = given;
  let unread: string | undefined;
  return {
    everyMs,
    instead: () => unread,
    async check(signal) {
      unread = undefined;
      context.services.computer.activity.guard();
      const asking = { ...context, signal };
      window ??= (await windowToRead(asking))?.hwnd;
      if (window === undefined) return undefined;
      try {
        const found = await search(asking, text, window);
        return found?.count === 0 && !found.truncated ? '' : undefined;
      } catch (error) {
        if (isNotFound(error)) return '';
        unread = whyUndescribed(error);
        if (unread) return undefined;
        throw error;
      }
    },
  };
}

/** A window that has just opened is described a moment later. */
function whyUndescribed(error: unknown): string | undefined {
  return error instanceof OstrelError && error.details?.undescribed ? error.message.replace(/\.$/, '') : undefined;
}

/** Nothing while nothing is in front that the agent may read. */
async function search(context: ToolContext, name: string, wanted: number | undefined) {
  const { services, signal } = context;
  const window = (await windowToRead(context, wanted))?.hwnd;
  if (window === undefined) return undefined;
  return services.computer.find({ window, name, caller: computerActor(context), sight: sightOf(context), signal });
}

/** Whatever came to the front meanwhile is looked into only when its program is open to the agent. */
async function windowToRead(context: ToolContext, wanted?: number): Promise<WindowRecord | undefined> {
  const windows = await listWindows(context);
  const withId = (id: number | undefined) => windows.find(({ hwnd }) => hwnd === id);
  if (wanted === undefined) {
    // The person may have answered the question in front of the window that it was about.
    const likely = [windows.find(({ foreground }) => foreground), withId(askedOf(context)?.front)];
    return likely.find((window) => window && mayRead(context, window));
  }
  const window = withId(wanted) ?? throwNoWindow(wanted);
  if (mayRead(context, window)) return window;
  const text = `"${window.process}" is not open to me, so I do not look into its window. computer.wait with this window asks the person.`;
  throw new OstrelError('forbidden', text);
}
