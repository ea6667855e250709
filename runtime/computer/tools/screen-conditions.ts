import type { ToolContext } from '../../tools/tool-context.ts';
import type { WaitCondition } from '../../tools/waits/wait-condition.ts';
import { computerActor } from '../computer-actor.ts';
import { isNotFound } from './find-element.ts';
import { listWindows } from './known-windows.ts';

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
  return {
    everyMs,
    async check(signal) {
      // It may wait after the step of another tool.
      context.services.computer.activity.guard();
      const asking = { ...context, signal };
      const wanted = title?.toLowerCase();
      const found = wanted && (await listWindows(asking)).find((one) => one.title.toLowerCase().includes(wanted));
      if (wanted && !found) return undefined;
      if (!text) return found ? `window ${found.hwnd} "${found.title}" · ${found.process || 'unknown'}` : undefined;
      const inside = found ? found.hwnd : window;
      const lines = await search(asking, text, inside).catch((error) => {
        if (window === undefined && isNotFound(error)) return undefined;
        throw error;
      });
      return lines?.text ? `\n${lines.text}` : undefined;
    },
  };
}

/** Until no element of the window is called so any more, or the window is gone. */
export function goneCondition(context: ToolContext, text: string, given?: number): WaitCondition {
  let window = given;
  return {
    everyMs,
    async check(signal) {
      context.services.computer.activity.guard();
      const asking = { ...context, signal };
      window ??= (await listWindows(asking)).find(({ foreground }) => foreground)?.hwnd;
      if (window === undefined) return undefined;
      try {
        const { count, truncated } = await search(asking, text, window);
        return count === 0 && !truncated ? '' : undefined;
      } catch (error) {
        if (isNotFound(error)) return '';
        throw error;
      }
    },
  };
}

function search(context: ToolContext, name: string, window: number | undefined) {
  const { services, signal } = context;
  return services.computer.find({ window, name, caller: computerActor(context), signal });
}
