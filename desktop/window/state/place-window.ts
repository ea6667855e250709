import { clamp } from '../../../common/clamp.ts';
import type { Rectangle } from '../../platform/shell.ts';

const defaultSize = { width: 1280, height: 800 };
/** A window without a border that covers its whole screen counts as a full screen, above every question of the system. */
const firstMargin = 20;
export const minimumSize = { width: 400, height: 480 };
/** Enough of the window to find and grab it. */
const leastSeen = 100;

/** Where the window opens: where it was, as far as a screen is still there. The work areas are those of all screens. */
export function placeWindow(bounds: Rectangle | undefined, primary: Rectangle, workAreas: Rectangle[]): Rectangle {
  if (!bounds) {
    const width = Math.min(defaultSize.width, primary.width - 2 * firstMargin);
    const height = Math.min(defaultSize.height, primary.height - 2 * firstMargin);
    return centered({ width, height }, primary);
  }
  const overlaps = workAreas.map((area) => ({ area, ...overlap(bounds, area) }));
  const [best] = overlaps.sort((a, b) => b.width * b.height - a.width * a.height);
  const isSeen = best && best.width >= leastSeen && best.height >= Math.min(leastSeen, bounds.height);
  return isSeen ? fitInto(bounds, best.area) : fitInto(centered(bounds, primary), primary);
}

/** Less than half of it is where it could be seen whole. */
export function isLost(bounds: Rectangle, place: Rectangle): boolean {
  const { width, height } = overlap(bounds, place);
  return width * height * 2 < bounds.width * bounds.height;
}

function overlap(one: Rectangle, other: Rectangle): { width: number; height: number } {
  const along = (start: 'x' | 'y', size: 'width' | 'height') =>
    Math.max(0, Math.min(one[start] + one[size], other[start] + other[size]) - Math.max(one[start], other[start]));
  return { width: along('x', 'width'), height: along('y', 'height') };
}

function centered({ width, height }: { width: number; height: number }, area: Rectangle): Rectangle {
  const middle = (start: number, room: number, size: number) => Math.round(start + (room - size) / 2);
  return { x: middle(area.x, area.width, width), y: middle(area.y, area.height, height), width, height };
}

function fitInto(bounds: Rectangle, area: Rectangle): Rectangle {
  const width = Math.min(bounds.width, area.width);
  const height = Math.min(bounds.height, area.height);
  return {
    x: clamp(bounds.x, area.x, area.x + area.width - width),
    y: clamp(bounds.y, area.y, area.y + area.height - height),
    width,
    height,
  };
}
