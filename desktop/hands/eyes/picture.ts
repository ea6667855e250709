import type { Box, HandsArgs, HandsResults, WindowRecord } from '../../../common/desktop/hands.ts';
import { coverPlaces } from '../../../machine/png/cover-places.ts';
import { encodePng } from '../../../machine/png/png-codec.ts';
import type { Rectangle } from '../../platform/shell.ts';
import { Refusal } from '../refusal.ts';
import type { WindowFacts } from '../screen/window-facts.ts';
import type { WindowList } from '../screen/window-list.ts';
import type { Accessibility } from './accessibility.ts';
import { describedWindow } from './described-window.ts';
import { readTree, settled } from './read-tree.ts';
import { ScreenStrips } from './screen-strips.ts';

const usualEdge = 1600;

/** What lies on the screen there, without passwords. */
export async function takePicture(
  facts: WindowFacts,
  windows: WindowList,
  a11y: Accessibility | undefined,
  { screen = 0, hwnd, region, maxEdge = usualEdge, secretLabel }: HandsArgs['screenshot'],
): Promise<HandsResults['screenshot']> {
  const screens = await windows.screens();
  const whole = around(screens);
  const wanted = hwnd
    ? await windows.placeOf(hwnd)
    : (region ?? (screen === 'all' ? whole : screens.find(({ index }) => index === screen)));
  const area = wanted && overlap(wanted, whole);
  if (!area) throw new Refusal('bad_request', `There is nothing to see there. This PC has ${screens.length} screens.`);
  const covers = a11y ? await secretPlaces(windows, a11y, secretLabel) : [];
  const picture = await new ScreenStrips(facts.desk, area, maxEdge).take();
  const scale = area.width / picture.width;
  coverPlaces(picture, covers, { x: area.x, y: area.y, scale });
  const { width, height } = picture;
  const covered = hwnd !== undefined && (await windows.front()) !== hwnd;
  return {
    data: (await encodePng(picture)).toString('base64'),
    mime: 'image/png',
    width,
    height,
    x: area.x,
    y: area.y,
    srcWidth: area.width,
    ...(covered && { covered }),
  };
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

const limits = { depth: 40, maxNodes: 1500 };

/** Fields in sight that hold a password or the like. While a password is shown, only its label tells. */
async function secretPlaces(windows: WindowList, a11y: Accessibility, labels = '(?!)'): Promise<Box[]> {
  const isSecret = new RegExp(labels, 'iu');
  const shown = (await windows.list()).filter(({ minimized }) => !minimized);
  const places = await settled(shown, async ({ pid, title, rect }: WindowRecord) => {
    const described = rect && (await describedWindow(a11y, { pid, title, place: rect }));
    if (!described) return [];
    const { elements } = await readTree(a11y, described.roots, limits);
    return elements.flatMap(({ node }) => {
      const isCovered = node.secret || (node.role === 'edit' && isSecret.test(`${node.name ?? ''}\n${node.aid ?? ''}`));
      const [x, y, width, height] = node.rect ?? [0, 0, 0, 0];
      const place: Box = [x + described.offset[0], y + described.offset[1], width, height];
      return isCovered && node.rect ? [place] : [];
    });
  });
  return places.flat();
}
