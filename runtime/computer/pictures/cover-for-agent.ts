import { anyProgram, placesOfClosed, type Sight } from '../../../common/desktop/closed-places.ts';
import type { Box, SeenWindow, WindowRecord } from '../../../common/desktop/hands.ts';
import { doOverlap, partsBeside, placesInSight } from '../../../common/desktop/in-sight.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { OstrelError } from '../../../common/errors.ts';
import { coverPicture } from '../../media/vision/cover-picture.ts';
import type { HelperClient } from '../helper/helper-client.ts';
import { everything } from '../sight/sight.ts';
import type { Screenshot } from './screenshot.ts';
import type { ShotOptions } from './take-screenshot.ts';

const coveredText =
  'A stored value may be readable there, and this picture cannot be covered in part, so no picture was taken. computer.ui_tree shows the value as its handle; or I minimize that window first.';
const closedText =
  'The screen shows what is not open to me, and this picture cannot be covered in part, so none was taken. computer.ui_tree reads a window that is open to me.';

/** What it shows may move from one picture to the next. */
const mostTries = 3;

const whole = { depth: 40, maxNodes: 2000 };
/** A program that hangs may not keep agents from seeing the others. */
const readMs = 5000;

interface Hiding extends Reading {
  sight: Sight;
  /** The picture shows this one alone. */
  window?: number;
  signal?: AbortSignal;
}

/** For an agent: whatever stands there that it may not see is black. */
export async function coverForAgent(
  take: (hiding: Pick<ShotOptions, 'cover' | 'open'>) => Promise<Screenshot>,
  helper: HelperClient,
  hiding: Hiding,
): Promise<Screenshot> {
  const { sight, signal } = hiding;
  let covered: Box[] = [];
  let text = closedText;
  for (let tries = 0; tries < mostTries; tries++) {
    const before = sight === everything ? undefined : await helper.call('windows', {}, { signal });
    const shot = await take({
      ...(covered.length > 0 && { cover: covered }),
      open: before && openPrograms(before, sight),
    });
    const seen = shot.seen ?? (await readWindows(helper, signal).catch(() => undefined));
    // A window that moves shows where it was at neither look. A helper that tells what it saw has looked twice itself.
    if (before && !shot.seen && !(seen && liesStill(before, seen))) continue;
    const { secrets, closed, programs } = placesToHide(shot, seen, hiding);
    // Such a helper has made the closed ones black.
    const hidden = shot.seen ? secrets : [...secrets, ...closed];
    const told = {
      ...(secrets.length > 0 && { hidden: true }),
      ...(closed.length > 0 && { closed: programs }),
      ...(shot.ocr && { ocr: shot.ocr.filter(({ rect }) => !closed.some((place) => doOverlap(place, rect))) }),
    };
    const isBlack = shot.isCovered && hidden.every((place) => partsBeside(place, covered).length === 0);
    if (isBlack || hidden.length === 0) return { ...shot, ...told };
    const data = await coverPicture(shot, hidden);
    if (data) return { ...shot, ...told, data };
    covered = [...covered, ...hidden];
    text = secrets.length > 0 ? coveredText : closedText;
  }
  throw new OstrelError('forbidden', text);
}

function placesToHide(shot: Screenshot, seen: SeenWindow[] | undefined, { window, sight, ...reading }: Hiding) {
  // Nobody knows what a screen without a list of windows shows.
  if (!seen && sight !== everything) throw new OstrelError('forbidden', closedText);
  if (!seen && reading.receivers.size > 0) throw new OstrelError('forbidden', coveredText);
  const shown = (seen ?? []).filter(({ hwnd }) => window === undefined || window === hwnd);
  const { origin, width, height, scale } = shot;
  const area: Box = [origin.x, origin.y, width * scale, height * scale];
  const inPicture = (places: Box[]) => places.filter((place) => doOverlap(place, area));
  const isTold = shot.seen !== undefined || window !== undefined;
  const closed = sight === everything ? [] : inPicture(placesOfClosed(shown, sight, isTold ? undefined : area));
  // A menu's elements stand among those of its window.
  const listed = shown.filter(({ isLoose }) => !isLoose);
  const secrets = placesInSight(listed, (one) => secretPlaces(one, reading));
  const unseen = shown.filter(
    ({ process, app, outline, rect }) => !sight({ process, app }) && doOverlap(outline ?? rect, area),
  );
  return {
    closed,
    secrets: inPicture(secrets.flatMap((place) => partsBeside(place, closed))),
    programs: [...new Set(unseen.map(({ process, app }) => (app ? 'Tamsel' : process)))].filter(Boolean).sort(),
  };
}

function openPrograms(windows: readonly WindowRecord[], sight: Sight): string[] {
  const open = windows.filter((window) => sight(window)).map(({ process }) => process);
  return [...new Set([...open, ...(sight({ process: '' }) ? [anyProgram] : [])])].filter(Boolean);
}

function liesStill(before: readonly WindowRecord[], after: readonly SeenWindow[]): boolean {
  const placesOf = (windows: readonly Pick<WindowRecord, 'hwnd' | 'process' | 'app' | 'rect' | 'minimized'>[]) =>
    JSON.stringify(
      windows.flatMap(({ hwnd, process, app = false, rect, minimized }) =>
        minimized || !rect ? [] : [[hwnd, process, app, rect]],
      ),
    );
  return placesOf(before) === placesOf(after);
}

interface Reading {
  /** What the agent reads of a text. */
  mask(text: string): string;
  /** The windows that got a stored value from an agent. */
  receivers: ReadonlySet<number>;
}

/** What its programs say of the screen now. */
async function readWindows(helper: HelperClient, signal?: AbortSignal): Promise<SeenWindow[]> {
  const windows = await helper.call('windows', {}, { signal });
  const limit = AbortSignal.any([AbortSignal.timeout(readMs), ...(signal ? [signal] : [])]);
  const shown = windows.map(async ({ hwnd, process, app, rect, minimized }) => {
    if (minimized || !rect) return [];
    const tree = await helper.call('tree', { hwnd, ...whole }, { signal: limit }).catch(() => undefined);
    return { hwnd, process, app, rect, nodes: tree?.nodes };
  });
  return (await Promise.all(shown)).flat();
}

/**
 * Where a window shows what an agent may not read. One that nobody can read counts as a whole, once it got a stored
 * value.
 */
function secretPlaces({ hwnd, rect, nodes }: SeenWindow, { mask, receivers }: Reading): Box[] {
  if (!nodes) return receivers.has(hwnd) ? [rect] : [];
  return hiddenNodes(nodes, mask).map((node) => placeOf(node, nodes) ?? rect);
}

/** The innermost ones: many an element is called by all that it holds. */
function hiddenNodes(nodes: readonly UiNode[], mask: Reading['mask']): UiNode[] {
  const texts = nodes.map(({ name = '', value = '' }) => `${name}\n${value}`);
  const all = texts.join('\n');
  if (mask(all) === all) return [];
  const hidden = nodes.filter(({ offscreen }, at) => !offscreen && mask(texts[at] ?? '') !== texts[at]);
  const holders = new Set(hidden.map(({ p }) => nodes[p]));
  for (const one of holders) if (one) holders.add(nodes[one.p]);
  // A window's title stands above all that it holds.
  return hidden.filter((node) => !holders.has(node) || node === nodes[0]);
}

/** Of a window, its title. */
function placeOf(node: UiNode, nodes: readonly UiNode[]): Box | undefined {
  const { rect } = node;
  if (!rect || node !== nodes[0]) return rect;
  const [x, y, width, height] = rect;
  const tops = nodes.slice(1).flatMap((one) => (one.rect ? [one.rect[1]] : []));
  return [x, y, width, tops.length > 0 ? Math.max(0, Math.min(...tops) - y) : height];
}
