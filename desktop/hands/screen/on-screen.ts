import type { Box, WindowRecord } from '../../../common/desktop/hands.ts';
import { settled } from '../eyes/read-tree.ts';
import { type Layer, layerOf, outlineOf } from './layer.ts';
import type { WindowFacts } from './window-facts.ts';
import type { WindowList } from './window-list.ts';

/** What can be seen of a program: a window or, `isLoose`, a menu or a notice that no window manager lists. */
export interface Shown extends Omit<WindowRecord, 'rect'>, Layer {
  rect: Box;
  isLoose?: true;
}

const [isViewable, isDrawn] = [2, 1];

/** All that lies on the screen now, the upper ones first. */
export async function shownNow(facts: WindowFacts, windows: WindowList): Promise<Shown[]> {
  const { desk } = facts;
  const [layers, listed, compositor] = await Promise.all([
    facts.childrenOf(desk.root),
    windows.list(),
    desk.ask<number>('GetSelectionOwner', await desk.atom('_NET_WM_CM_S0')),
  ]);
  const whole = await outlineOf(facts, desk.root);
  const shown = await settled(layers.reverse(), async (outermost): Promise<Shown[]> => {
    const { mapState, klass } = await desk.ask<{ mapState: number; klass: number }>('GetWindowAttributes', outermost);
    if (mapState !== isViewable || klass !== isDrawn) return [];
    const hwnd = await facts.listedIn(outermost);
    const known = listed.find((window) => window.hwnd === hwnd);
    const layer = await layerOf(facts, hwnd);
    // Whoever joins the windows to one picture paints it on such a one.
    const isCanvas = !known && compositor !== 0 && layer?.outline.every((value, at) => value === whole[at]);
    if (!layer || isCanvas) return [];
    const { rect = layer.outline, ...record } = known ?? (await windows.record(hwnd));
    return [{ ...record, rect, ...layer, ...(!known && { isLoose: true }) }];
  });
  return shown.flat();
}

/** Whether everything lies where it lay, and belongs to whom it belonged. */
export function liesStill(before: readonly Shown[], after: readonly Shown[]): boolean {
  return before.length === after.length && before.every((one, at) => isAsBefore(one, after[at]));
}

export function isAsBefore(one: Shown, other: Shown | undefined): boolean {
  const placeOf = ({ hwnd, pid, app, rect, outline, hides }: Shown) =>
    JSON.stringify([hwnd, pid, app, rect, outline, hides]);
  return other !== undefined && placeOf(one) === placeOf(other);
}
