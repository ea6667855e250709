import type { Locator } from 'playwright-core';
import { throwBadRequest } from '../../../common/errors.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import type { BrowserStep } from './browser-step.ts';
import type { ActedOn } from './clicked-place.ts';

export async function checkPoint(element: Locator, point: Point, timeout: number): Promise<void> {
  const box = await element.boundingBox({ timeout }).catch(() => null);
  if (!box || (point.x <= box.width && point.y <= box.height)) return;
  const [x, y, width, height] = [point.x, point.y, box.width, box.height].map(Math.round);
  throwBadRequest(`The point ${x},${y} is outside the element (${width}×${height}).`);
}

export async function clickAtPoint(
  element: ActedOn,
  { action }: BrowserStep,
  position: Point,
  timeout: number,
): Promise<void> {
  if (action === 'double_click') return element.dblclick({ position, timeout });
  if (action === 'hover') return element.hover({ position, timeout });
  return element.click({ position, timeout, button: action === 'right_click' ? 'right' : 'left' });
}
