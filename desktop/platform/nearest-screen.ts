import type { Screen } from './services.ts';

/** The one that holds the pixel, or else lies nearest to it. */
export function nearestScreen(screens: readonly Screen[], { x, y }: { x: number; y: number }): Screen | undefined {
  const beside = (at: number, from: number, length: number) => Math.max(from - at, 0, at - (from + length));
  const distance = ({ area }: Screen) => Math.hypot(beside(x, area.x, area.width), beside(y, area.y, area.height));
  const least = Math.min(...screens.map(distance));
  return screens.find((screen) => distance(screen) === least);
}
