import type { WindowRecord } from '../../../common/desktop/hands.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { is } from '../../../common/fields/is.ts';
import { asNumber } from '../../../common/json.ts';
import { msToAnswer, type ToolContext } from '../../tools/tool-context.ts';
import { filledText } from '../../tools/tool-fields.ts';
import { awaitCondition } from '../../tools/waits/await-condition.ts';
import { waitedText } from '../../tools/waits/wait-after-step.ts';
import type { WaitCondition } from '../../tools/waits/wait-condition.ts';
import { computerActor } from '../computer-actor.ts';
import { mayRead, sightOf, toldWindow } from '../sight/sight.ts';
import { askedOf } from './asked-windows.ts';
import { isNotFound } from './find-element.ts';
import { isTitled, knownWindowTitled, listWindows, throwNoWindow } from './known-windows.ts';
import { screenTool } from './screen-tool.ts';

const everyMs = 1000;

export const waitTool = screenTool({
  name: 'computer.wait',
  description:
    'Waits until an element whose name holds a text shows in a window, or a window whose title holds a text is open – or simply for ms – up to 60 s. Then I get what came, with refs for computer.act.',
  fields: {
    text: filledText(200).maybe().about("Part of an element's name."),
    title: filledText(200)
      .maybe()
      .about("Part of a window's title; with text, the element is looked for in that window."),
    window: is.integer().maybe().about('The window to look in; default the one in front.'),
    ms: is.integer(100, 60_000).maybe().about('How long at most; alone, how long to wait. Default 15 s.'),
  },
  does: 'reads',
  shows: 'inside',
  waits: true,
  watches: {
    surface: 'screen',
    probe({ kind, value }, { args }, context) {
      const window = asNumber(args.window);
      if (kind === 'window') return screenCondition(context, { title: value });
      return kind === 'gone'
        ? goneCondition(context, value, window)
        : screenCondition(context, { text: value, window });
    },
  },
  windows({ text, title, window }, { services }) {
    // Titles are no secret.
    if (!text) return [];
    return title ? [knownWindowTitled(services, title)?.hwnd].filter((hwnd) => hwnd !== undefined) : [window];
  },
  summary({ text, title, ms = 0 }) {
    const awaited = (text ?? title ?? '').slice(0, 60);
    return awaited ? `Wait for "${awaited}"` : `Wait ${Number((ms / 1000).toFixed(1))} s`;
  },
  reversible: true,
  async run({ ms, ...wanted }, context) {
    const isTimed = !wanted.text && !wanted.title;
    if (isTimed && ms === undefined) throwBadRequest('Give text, title or ms.');
    context.status('waiting on the screen');
    const condition = isTimed ? undefined : screenCondition(context, wanted);
    const timeoutMs = Math.min(ms ?? 15_000, msToAnswer(context));
    const waited = await awaitCondition(condition, { timeoutMs, signal: context.signal });
    return waitedText(waited, { condition: !isTimed });
  },
});

interface Awaited {
  /** Part of an element's name. */
  text?: string;
  /** Part of a window's title; with a text, the window to look in. */
  title?: string;
  window?: number;
}

/** Until a window is open, or shows an element. */
function screenCondition(context: ToolContext, { text, title, window }: Awaited): WaitCondition {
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
function goneCondition(context: ToolContext, text: string, given?: number): WaitCondition {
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
