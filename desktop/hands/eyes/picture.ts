import type { Box, HandsArgs, HandsResults, SeenWindow, WindowRecord } from '../../../common/desktop/hands.ts';
import type { UiNode } from '../../../common/desktop/ui-node.ts';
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
  { screen = 0, hwnd, region, maxEdge = usualEdge, secretLabel, seen }: HandsArgs['screenshot'],
): Promise<HandsResults['screenshot']> {
  const screens = await windows.screens();
  const whole = around(screens);
  const wanted = hwnd
    ? await windows.placeOf(hwnd)
    : (region ?? (screen === 'all' ? whole : screens.find(({ index }) => index === screen)));
  const area = wanted && overlap(wanted, whole);
  if (!area) throw new Refusal('bad_request', `There is nothing to see there. This PC has ${screens.length} screens.`);
  const shown = await seenWindows(windows, a11y);
  const picture = await new ScreenStrips(facts.desk, area, maxEdge).take();
  const scale = area.width / picture.width;
  coverPlaces(picture, secretPlaces(shown, secretLabel), { x: area.x, y: area.y, scale });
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
    ...(seen && { seen: shown }),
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

async function seenWindows(windows: WindowList, a11y: Accessibility | undefined): Promise<SeenWindow[]> {
  const shown = (await windows.list()).filter(({ minimized }) => !minimized);
  return settled(shown, async ({ hwnd, pid, title, rect = [0, 0, 0, 0] }: WindowRecord) => {
    const described = a11y && (await describedWindow(a11y, { pid, title, place: rect }).catch(() => undefined));
    const tree = described && (await readTree(a11y, described.roots, limits).catch(() => undefined));
    const [dx, dy] = described?.offset ?? [0, 0];
    const nodes = tree?.elements.map(({ node }): UiNode => {
      const [x, y, width, height] = node.rect ?? [0, 0, 0, 0];
      return node.rect ? { ...node, rect: [x + dx, y + dy, width, height] } : node;
    });
    return { hwnd, rect, ...(nodes && { nodes }) };
  });
}

/** Fields in sight that hold a password or the like. While a password is shown, only its label tells. */
function secretPlaces(windows: SeenWindow[], labels = '(?!)'): Box[] {
  const isSecret = new RegExp(labels, 'iu');
  return windows
    .flatMap(({ nodes = [] }) => nodes)
    .flatMap(({ role, secret, name = '', aid = '', rect }) =>
      rect && (secret || (role === 'edit' && isSecret.test(`${name}\n${aid}`))) ? [rect] : [],
    );
}
