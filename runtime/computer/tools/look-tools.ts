import type { WindowRecord } from '../../../common/desktop/hands.ts';
import { is } from '../../../common/fields/is.ts';
import { type Params, readNumber } from '../../../common/fields/params.ts';
import { type ToolCallResult, textResult } from '../../tools/tool-result.ts';
import { computerActor } from '../computer-actor.ts';
import type { ComputerUse } from '../computer-use.ts';
import type { Screenshot } from '../pictures/screenshot.ts';
import { sightOf, toldWindow } from '../sight/sight.ts';
import { secureDesktopText } from '../windows/broker/secure-desktop-text.ts';
import { listWindows } from './known-windows.ts';
import { screenTool } from './screen-tool.ts';
import { windowField } from './tool-fields.ts';

const mostLines = 300;

export const screenshotTool = screenTool({
  name: 'computer.screenshot',
  description:
    'Takes a screenshot of a screen, a window or a region. The text says how its pixels map to the screen; for drawn content it is the way, for structure computer.ui_tree.',
  fields: {
    display: is
      .field({ anyOf: [{ type: 'integer', minimum: 0, maximum: 16 }, { enum: ['all'] }] }, readDisplay)
      .maybe()
      .about('0 = primary, then left to right; "all" = every screen in one picture.'),
    window: windowField,
    region: is
      .record({ x: is.integer(), y: is.integer(), width: is.integer(1), height: is.integer(1) })
      .maybe()
      .about('Screen pixels.'),
    ocr: is.boolean.maybe().about('Adds the recognised text lines (Windows).'),
    maxEdge: is.integer(320, 2400).maybe().about('Longest image edge.'),
  },
  does: 'reads',
  shows: 'inside',
  windows: ({ window }) => (window === undefined ? [] : [window]),
  showsAll: ({ window }) => window === undefined,
  findsPlace: ({ window }) => window === undefined,
  summary: ({ window }) => (window === undefined ? 'Screenshot of the screen' : 'Screenshot of a window'),
  reversible: true,
  async run(options, context): Promise<ToolCallResult> {
    const { services, signal, status } = context;
    status('looking at the screen');
    const shot = await services.computer.screenshot({
      ...options,
      caller: computerActor(context),
      sight: sightOf(context),
      signal,
    });
    const { width, height, origin, scale, screens, ocr } = shot;
    return {
      content: [
        { type: 'image', mime: shot.mime, dataBase64: shot.data.toString('base64') },
        {
          type: 'text',
          text: [...pictureLines(shot), ...noteLines(services.computer), ...textLines(shot, options.ocr)].join('\n'),
        },
      ],
      structured: { width, height, origin, scale, screens, ocr },
    };
  },
});

export const windowsTool = screenTool({
  name: 'computer.windows',
  description:
    'Lists the open windows with id, title, app, position and which is in front. Here I start, then read a window with computer.ui_tree.',
  fields: {},
  does: 'reads',
  shows: 'inside',
  windows: () => [],
  lists: true,
  findsPlace: () => true,
  summary: () => 'List open windows',
  reversible: true,
  async run(_args, context) {
    const windows = (await listWindows(context)).map((window) => toldWindow(context, window));
    if (windows.length === 0) return 'No visible windows.';
    return { ...textResult(windows.map(windowLine).join('\n')), structured: windows };
  },
});

function readDisplay(params: Params, key: string): number | 'all' {
  return params[key] === 'all' ? 'all' : readNumber(params, key);
}

function windowLine({ hwnd, title, process, pid, rect, ...flags }: WindowRecord): string {
  const place = rect ? ` · ${rect[0]},${rect[1]} ${rect[2]}x${rect[3]}` : '';
  const marks = [
    flags.foreground && '[foreground]',
    flags.minimized && '[minimized]',
    flags.app && '[Tamsel – this app]',
  ].filter(Boolean);
  const name = title ? `"${title}"` : '(no title, or closed to me)';
  return [`- window ${hwnd} ${name} · ${process || 'unknown'} (pid ${pid})${place}`, ...marks].join(' ');
}

function pictureLines({
  width,
  height,
  source,
  origin,
  scale,
  screens,
  shown,
  covered,
  overlaid,
  hidden,
  closed = [],
}: Screenshot): string[] {
  const places = screens?.map(
    (screen) =>
      `${screen.index}${screen.primary ? ' (primary)' : ''} at ${screen.x},${screen.y} ${screen.width}×${screen.height}`,
  );
  const which =
    shown === 'all'
      ? 'This picture shows all of them (black: on no screen); for small text take one screen with display.'
      : `This picture shows screen ${shown ?? 0}; display picks another, "all" shows them together.`;
  return [
    `Screenshot ${width}×${height} (${source}). Image pixel (0,0) = screen (${origin.x},${origin.y}); 1 image pixel = ${Number(scale.toFixed(3))} screen pixels.`,
    'To click something seen here, pass its image pixel with coords:"screenshot", or use the screen coordinates from computer.ui_tree.',
    places ? `Screens (display number, top-left in screen coordinates, size): ${places.join(' · ')}. ${which}` : '',
    hidden ? 'Black: a stored value stands there, which computer.ui_tree shows as its handle.' : '',
    closed.length > 0
      ? `Black: what is not open to me (${closed.join(', ')}). A picture of its window asks the person, but for Tamsel's own.`
      : '',
    overlaid
      ? 'Another window lies over a part of this one (black where it is another program’s), and a click by coordinates lands on it there – I bring this one forward first with computer.act focus_window.'
      : '',
    covered
      ? 'This window is behind another one or off the screen: the picture is the window itself, and a click by coordinates lands on what is in front there – I bring it forward first with computer.act focus_window. A browser behind another window may not draw its page.'
      : '',
  ].filter(Boolean);
}

/** On Windows: what is special about the lock screen, or why it is out of reach. */
function noteLines(computer: ComputerUse): string[] {
  const setup = computer.usesSecureWindowsHelper() ? undefined : computer.broker.setupNote();
  return [secureDesktopText(computer, 'looked'), setup].filter((line) => line !== undefined);
}

function textLines({ ocr = [] }: Screenshot, wanted = false): string[] {
  if (!wanted) return [];
  if (ocr.length === 0) return ['No text recognised.'];
  const lines = ocr
    .slice(0, mostLines)
    .map(({ text, rect: [x, y, width, height] }) => `- "${text}" @${x},${y} ${width}×${height}`);
  return ['Recognised text (screen coordinates x,y width×height):', ...lines];
}
