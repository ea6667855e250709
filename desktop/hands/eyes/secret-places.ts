import type { Box, WindowRecord } from '../../../common/desktop/hands.ts';
import type { WindowList } from '../screen/window-list.ts';
import type { Accessibility } from './accessibility.ts';
import { describedWindow } from './described-window.ts';
import { readTree, settled } from './read-tree.ts';

const limits = { depth: 40, maxNodes: 1500 };

/** Fields in sight that hold a password or the like. While a password is shown, only its label tells. */
export async function secretPlaces(windows: WindowList, a11y: Accessibility, labels = '(?!)'): Promise<Box[]> {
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
