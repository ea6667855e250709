import { anyProgram, placesOfClosed, type Sight } from '../../../common/desktop/closed-places.ts';
import type { Box, HandsArgs, HandsResults } from '../../../common/desktop/hands.ts';
import { doOverlap, partsBeside, placesInSight } from '../../../common/desktop/in-sight.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
import { isNamedFor } from '../../../common/secrets/secret-field-labels.ts';
import { encodeJpeg } from '../../../machine/jpeg/encode-jpeg.ts';
import { nextRound } from '../../../machine/next-round.ts';
import { coverPlaces } from '../../../machine/png/cover-places.ts';
import type { Pixels } from '../../../machine/png/pixels.ts';
import { encodePng } from '../../../machine/png/png-codec.ts';
import type { Rectangle } from '../../platform/shell.ts';
import type { Desk } from '../../platform/x11/desk.ts';
import { whileHeld } from '../hand/turn.ts';
import { Refusal } from '../refusal.ts';
import { isAsBefore, liesStill, type Shown, shownNow } from '../screen/on-screen.ts';
import type { WindowFacts } from '../screen/window-facts.ts';
import type { WindowList } from '../screen/window-list.ts';
import type { Accessibility } from './accessibility.ts';
import { describedWindow } from './described-window.ts';
import { readTree } from './read-tree.ts';

const [usualEdge, usualQuality] = [1600, 70];
const asPixels = 2;
const allPlanes = 0xffffffff;
/** A large screen at once would hold up all that is asked meanwhile. */
const stripPixels = 150_000;

interface ShownWindow extends Shown {
  /** What its program says of it; without, it says nothing. */
  nodes?: UiNode[];
  /** It moved after its program was asked, so nobody knows where in it anything stands. */
  hasMoved?: true;
}

/** What lies on the screen there, without passwords. Of a window, without what other programs show over it. */
export async function takePicture(
  facts: WindowFacts,
  windows: WindowList,
  a11y: Accessibility | undefined,
  args: HandsArgs['screenshot'],
): Promise<HandsResults['screenshot']> {
  const { screen = 0, hwnd, region, maxEdge = usualEdge, quality = usualQuality, secretLabel, cover = [], open } = args;
  const screens = await windows.screens();
  const whole = around(screens);
  const wanted = hwnd
    ? await windows.placeOf(hwnd)
    : (region ?? (screen === 'all' ? whole : screens.find(({ index }) => index === screen)));
  const area = wanted && overlap(wanted, whole);
  if (!area) throw new Refusal('bad_request', `There is nothing to see there. This PC has ${screens.length} screens.`);
  const desk = { facts, windows, a11y };
  const { shown, picture } = await pictureWithWindows(desk, () => new ScreenStrips(facts.desk, area, maxEdge).take());
  const above = hwnd ? windowsOver(hwnd, area, shown) : { overlaid: false, others: [] };
  const scale = area.width / picture.width;
  // A menu's elements stand among those of its window.
  const listed = shown.filter(({ isLoose }) => !isLoose);
  const secrets = placesInSight(listed, (window) => secretPlaces(window, secretLabel));
  const isOpen: Sight = ({ process, app }) => !app && !!open && [process, anyProgram].some((one) => open.includes(one));
  const closed = open ? placesOfClosed(shown, isOpen) : [];
  coverPlaces(picture, [...secrets, ...above.others, ...closed, ...cover], { x: area.x, y: area.y, scale });
  const { width, height } = picture;
  const isJpeg = args.format === 'jpeg';
  const data = isJpeg ? encodeJpeg(picture, quality) : await encodePng(picture);
  return {
    data: data.toString('base64'),
    mime: isJpeg ? 'image/jpeg' : 'image/png',
    width,
    height,
    x: area.x,
    y: area.y,
    srcWidth: area.width,
    ...(above.overlaid && { overlaid: true }),
    ...(cover.length > 0 && { isCovered: true }),
    ...(args.seen && {
      seen: shown.map(({ hwnd, process, app, isLoose, rect, outline, hides, nodes }) => {
        const flags = { ...(app && { app }), ...(isLoose && { isLoose }) };
        return { hwnd, process, ...flags, rect, outline, hides, ...(nodes && { nodes }) };
      }),
    }),
  };
}

/** Whoever may see one window may not see those of other programs for it. */
function windowsOver(hwnd: number, { x, y, width, height }: Rectangle, shown: ShownWindow[]) {
  const place: Box = [x, y, width, height];
  const at = shown.findIndex((window) => window.hwnd === hwnd);
  const own = shown[at];
  const above = shown.slice(0, Math.max(0, at)).filter(({ outline }) => doOverlap(outline, place));
  const others = above.filter(({ pid }) => pid !== own?.pid).map(({ outline }) => outline);
  if (!own || partsBeside(place, others).length === 0) {
    const why = own ? 'Other windows lie over all of this one' : 'This window is minimized or on another workspace';
    throw new Refusal('conflict', `${why}, so no picture shows it. Bring it forward first (focus_window).`);
  }
  return { overlaid: above.length > 0, others };
}

function around(areas: Rectangle[]): Rectangle {
  const right = Math.max(...areas.map(({ x, width }) => x + width));
  const bottom = Math.max(...areas.map(({ y, height }) => y + height));
  return { x: 0, y: 0, width: right, height: bottom };
}

function overlap(one: Rectangle, other: Rectangle): Rectangle | undefined {
  const x = Math.max(Math.round(one.x), other.x);
  const y = Math.max(Math.round(one.y), other.y);
  const width = Math.min(Math.round(one.x + one.width), other.x + other.width) - x;
  const height = Math.min(Math.round(one.y + one.height), other.y + other.height) - y;
  return width > 0 && height > 0 ? { x, y, width, height } : undefined;
}

interface Looking {
  facts: WindowFacts;
  windows: WindowList;
  a11y: Accessibility | undefined;
}

/** A window that moves shows in the picture where it was at neither look. */
const mostTries = 2;

/** The windows as they lay all the time that the picture took. */
async function pictureWithWindows(
  looking: Looking,
  take: () => Promise<Pixels>,
): Promise<{ shown: ShownWindow[]; picture: Pixels }> {
  const { facts, windows } = looking;
  for (let tries = 0; tries < mostTries; tries++) {
    const shown = await describedNow(looking);
    const picture = await take();
    if (liesStill(shown, await shownNow(facts, windows))) return { shown, picture };
  }
  const before = await describedNow(looking);
  return whileHeld(facts.desk, async () => {
    const shown = (await shownNow(facts, windows)).map(
      (window) => before.find((one) => isAsBefore(one, window)) ?? { ...window, hasMoved: true as const },
    );
    return { shown, picture: await take() };
  });
}

const limits = { depth: 40, maxNodes: 1500 };

async function describedNow({ facts, windows, a11y }: Looking): Promise<ShownWindow[]> {
  return Promise.all(
    (await shownNow(facts, windows)).map(async (window) => {
      const { pid, title, rect: place, outline, foreground: isFront = false } = window;
      if (!a11y || window.isLoose) return window;
      const described = await describedWindow(a11y, { pid, title, place, outline, isFront }).catch(() => undefined);
      const tree = described && (await readTree(a11y, described.roots, limits).catch(() => undefined));
      const [dx, dy] = described?.offset ?? [0, 0];
      const nodes = tree?.elements.map(({ node }): UiNode => {
        const [x, y, width, height] = node.rect ?? [0, 0, 0, 0];
        return node.rect ? { ...node, rect: [x + dx, y + dy, width, height] } : node;
      });
      return { ...window, ...(nodes && { nodes }) };
    }),
  );
}

/** Fields that hold a password or the like. While a password is shown, only its label tells. */
function secretPlaces({ nodes = [], hasMoved, outline }: ShownWindow, labels = '(?!)'): Box[] {
  if (hasMoved) return [outline];
  const isSecret = (name: string, aid: string) =>
    new RegExp(labels, 'iu').test(`${name}\n${aid}`) || isNamedFor(aid, labels);
  return nodes.flatMap(({ role, secret, name = '', aid = '', rect }) =>
    rect && (secret || (role === 'edit' && isSecret(name, aid))) ? [rect] : [],
  );
}

/** A picture of a part of the screen, shrunk while it is read. */
class ScreenStrips {
  readonly #width: number;
  readonly #height: number;

  constructor(
    private readonly desk: Desk,
    private readonly area: Rectangle,
    maxEdge: number,
  ) {
    const scale = Math.min(1, maxEdge / Math.max(area.width, area.height));
    this.#width = Math.max(1, Math.round(area.width * scale));
    this.#height = Math.max(1, Math.round(area.height * scale));
  }

  async take(): Promise<Pixels> {
    const [width, height] = [this.#width, this.#height];
    const pixels = Buffer.alloc(width * height * 3);
    const rows = Math.max(1, Math.floor((stripPixels / this.area.width) * (height / this.area.height)));
    for (let first = 0; first < height; first += rows) {
      const last = Math.min(height, first + rows);
      const top = this.#sourceRow(first);
      const points = await this.#strip(top, this.#sourceRow(last) - top);
      for (let row = first; row < last; row++) {
        this.#shrinkRow(points, this.#sourceRow(row) - top, this.#sourceRow(row + 1) - top, pixels, row * width * 3);
      }
      await nextRound();
    }
    return { width, height, channels: 3, pixels };
  }

  #sourceRow(row: number): number {
    return Math.floor((row * this.area.height) / this.#height);
  }

  async #strip(top: number, height: number): Promise<Uint8Array> {
    const { x, y, width } = this.area;
    const image = this.desk.ask<{ data: Buffer }>(
      'GetImage',
      asPixels,
      this.desk.root,
      x,
      y + top,
      width,
      height,
      allPlanes,
    );
    const { data } = await image;
    if (data.length !== width * height * 4) throw new Refusal('unavailable', 'The screen has too few colors.');
    return data;
  }

  /** Each new point is the mean of those it covers. The screen gives blue first. */
  #shrinkRow(points: Uint8Array, top: number, bottom: number, into: Buffer, start: number): void {
    const { width } = this.area;
    const target = this.#width;
    let at = start;
    for (let column = 0; column < target; column++) {
      const left = Math.floor((column * width) / target);
      const right = Math.floor(((column + 1) * width) / target);
      let red = 0;
      let green = 0;
      let blue = 0;
      for (let row = top; row < bottom; row++) {
        const end = (row * width + right) * 4;
        for (let from = (row * width + left) * 4; from < end; from += 4) {
          blue += points[from] as number;
          green += points[from + 1] as number;
          red += points[from + 2] as number;
        }
      }
      const count = (right - left) * (bottom - top);
      into[at++] = Math.round(red / count);
      into[at++] = Math.round(green / count);
      into[at++] = Math.round(blue / count);
    }
  }
}
