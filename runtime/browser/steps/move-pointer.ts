import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';
import { arrivalPause, motionSeed, planMotion, pointerPace, pressMs } from '../../../common/pointer/plan-motion.ts';
import type { MotionStyle, Point, TimedPoint } from '../../../common/pointer/timed-point.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import type { StepPoint } from './browser-step.ts';

const places = new WeakMap<Page, Point>();
const moveMs = 3000;
const middleOfWindow = { x: 640, y: 400 };

export interface Motion {
  style: MotionStyle;
  pace?: number;
  timeoutMs: number;
}

/** Takes the page's mouse to the middle of an element, as a hand would. Nothing for an element without a place. */
export async function moveToElement(
  page: Page,
  element: Locator,
  { style, pace, timeoutMs }: Motion,
): Promise<Omit<StepPoint, 'step' | 'tab'> | undefined> {
  const timeout = Math.min(timeoutMs, 3000);
  if (style !== 'instant') await element.scrollIntoViewIfNeeded({ timeout }).catch(() => {});
  const box = await element.boundingBox({ timeout }).catch(() => null);
  if (!box || box.width <= 0 || box.height <= 0) return undefined;

  const target = { x: Math.round(box.x + box.width / 2), y: Math.round(box.y + box.height / 2) };
  const viewport = page.viewportSize();
  const centre = viewport ? { x: viewport.width / 2, y: viewport.height / 2 } : middleOfWindow;
  const from = places.get(page) ?? centre;
  const seed = motionSeed(from, target);
  const planned = planMotion(from, target, {
    style,
    seed,
    targetSize: Math.min(box.width, box.height),
    pace: style === 'human' ? pointerPace('agent-browser', pace) : undefined,
  });
  const path = style === 'instant' ? planned : await play(page, planned);
  await sleep(arrivalPause(style, seed));
  places.set(page, target);
  return { ...target, path, pressMs: pressMs(style, seed) };
}

/** In real time; a point whose successor is due already is left out. */
async function play(page: Page, path: readonly TimedPoint[]): Promise<TimedPoint[]> {
  const start = performance.now();
  const played: TimedPoint[] = [];
  for (const [index, point] of path.entries()) {
    const early = point.t - (performance.now() - start);
    if (early > 1) await sleep(early);
    const next = path[index + 1];
    if (next && next.t <= performance.now() - start) continue;
    await answerWithin(moveMs, page.mouse.move(point.x, point.y));
    played.push(point);
  }
  return played;
}
