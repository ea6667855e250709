import { resolve } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { attempt } from '../../../common/attempt.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { realPathWithin, resolveRealPath } from '../../security/real-path.ts';
import { recheckElement } from '../reading/read-element.ts';
import { actionError, goneError } from './action-error.ts';
import { answerWithin } from './answer-within.ts';
import type { BrowserAction, BrowserStep, StepOptions, StepPoint } from './browser-step.ts';
import { chooseFiles, takesFiles } from './choose-files.ts';
import { enterStored, type Receiver, receiverOf } from './enter-stored.ts';
import { moveToElement } from './move-pointer.ts';
import { type ActionPlace, actOnElement, actOnPage, checkStep } from './perform-action.ts';
import { resolveTarget } from './resolve-target.ts';

const atPoint = ['click', 'double_click', 'right_click', 'hover'];
const underPointer = [...atPoint, 'check', 'uncheck'];

interface RunOptions extends StepOptions {
  tab: string;
  timeoutMs: number;
  workspace: string;
  /** Why the steps may not go on: a person took the browser over. */
  stop(): string | undefined;
}

interface ReadyStep extends BrowserStep {
  /** Who may get the stored value. */
  receiver?: Receiver;
}

const closedText = 'The tab closed during this step, so it may have run. I look before I repeat it.';

interface StepsDone {
  done: number;
  failure?: string;
  /** The step that failed may have had its effect. */
  mayHaveRun?: boolean;
  points: StepPoint[];
}

/** One after another on one tab, until one fails. What was done stands. */
export async function runSteps(page: Page, steps: readonly BrowserStep[], options: RunOptions): Promise<StepsDone> {
  const points: StepPoint[] = [];
  for (const [index, step] of steps.entries()) {
    try {
      const point = await runNext(page, step, index, options);
      if (point) points.push({ ...point, step: index, tab: options.tab });
    } catch (error) {
      const { code, message } = actionError(error, step.target);
      return { done: index, failure: message, mayHaveRun: code === 'unknown_effect', points };
    }
    await page.waitForLoadState('domcontentloaded', { timeout: 5000 }).catch(() => {});
  }
  return { done: steps.length, points };
}

async function runNext(page: Page, given: BrowserStep, index: number, options: RunOptions) {
  const { before, timeoutMs, workspace } = options;
  checkGoesOn(page, options);
  const step: ReadyStep = { ...given, ...(await secretValue(page, given, options)) };
  // The person may have been asked for the secret.
  if (given.secretId) checkGoesOn(page, options);
  let acts = false;
  const approve = async (action = given.action) => {
    const asked = { ...given, action };
    const agreed = await before?.(index, asked, page, timeoutMs);
    if (agreed) {
      // The person had minutes to answer.
      checkGoesOn(page, options);
      await recheckElement(page, asked, agreed, timeoutMs);
    }
    acts = true;
  };
  try {
    const files = step.files?.map((path) => uploadPath(workspace, path));
    return await runStep(page, { ...step, files }, options, approve);
  } catch (error) {
    // A window for a payment closes itself at the click that pays.
    if (acts && page.isClosed()) throw new OstrelError('unknown_effect', closedText, { cause: error });
    throw error;
  }
}

function checkGoesOn(page: Page, { stop, signal }: RunOptions): void {
  signal?.throwIfAborted();
  const stopped = stop();
  if (stopped) throw new OstrelError('conflict', stopped);
  if (page.isClosed()) throw new OstrelError('not_found', 'The tab closed.');
}

/** `approve` comes last, since a page may change its buttons as the pointer moves to them. It takes what is really done. */
async function runStep(
  page: Page,
  step: ReadyStep,
  { motion: style, pace, timeoutMs }: RunOptions,
  approve: (action?: BrowserAction) => Promise<void>,
) {
  const { action, target, offset } = step;
  checkStep(step);
  const place: ActionPlace = { page, timeoutMs, pressMs: 0 };
  if (offset && atPoint.includes(action) && !target) {
    throwBadRequest('In my own browser a point (x, y) is inside an element: name it (ref, role, label, text or css).');
  }
  if (!target) {
    await approve();
    await actOnPage(step, place);
    return undefined;
  }
  const element = resolveTarget(page, target);
  // The driver would wait out the whole time limit for a ref that is gone.
  if (target.ref && (await answerWithin(timeoutMs, element.count()).catch(() => 0)) === 0) throw goneError(target);
  if (offset && atPoint.includes(action)) {
    await checkPoint(element, offset, timeoutMs);
    await approve();
    await clickAtPoint(element, step, offset, timeoutMs);
    return undefined;
  }
  const asks = action === 'upload' && !(await takesFiles(element, timeoutMs));
  const done = asks ? 'click' : action;
  const point =
    style && underPointer.includes(done) && (await moveToElement(page, element, { style, pace, timeoutMs }));
  await approve(done);
  if (step.receiver !== undefined) {
    await enterStored(page, step, step.receiver, timeoutMs);
    return undefined;
  }
  const act = asks ? chooseFiles : actOnElement;
  await act(element, step, { ...place, pressMs: point ? point.pressMs : 0 });
  return point || undefined;
}

async function checkPoint(element: Locator, point: Point, timeout: number): Promise<void> {
  const box = await element.boundingBox({ timeout }).catch(() => null);
  if (!box || (point.x <= box.width && point.y <= box.height)) return;
  const [x, y, width, height] = [point.x, point.y, box.width, box.height].map(Math.round);
  throwBadRequest(`The point ${x},${y} is outside the element (${width}×${height}).`);
}

async function clickAtPoint(
  element: Locator,
  { action }: BrowserStep,
  position: Point,
  timeout: number,
): Promise<void> {
  if (action === 'double_click') return element.dblclick({ position, timeout });
  if (action === 'hover') return element.hover({ position, timeout });
  return element.click({ position, timeout, button: action === 'right_click' ? 'right' : 'left' });
}

async function secretValue(
  page: Page,
  { action, target, secretId }: BrowserStep,
  { secret, careOf, timeoutMs }: RunOptions,
): Promise<Pick<ReadyStep, 'value' | 'receiver'>> {
  if (!secretId) return {};
  if (!secret) throw new OstrelError('unavailable', 'Stored secrets cannot be filled here.');
  if (action !== 'fill' && action !== 'type') throwBadRequest('A stored secret is used with fill or type.');
  if (!target) throwBadRequest(`${action} needs a target element.`);
  const receiver = await receiverOf(page, target, careOf?.(secretId) ?? 'covered', timeoutMs);
  const value = await secret(secretId, receiver.host);
  // Nobody was asked about the Enter that it would press.
  if (action === 'type' && /[\r\n]/.test(value)) throwBadRequest('A stored secret of several lines is used with fill.');
  return { value, receiver };
}

/** A link in the workspace may lead to any file of the PC. */
function uploadPath(workspace: string, path: string): string {
  const real = attempt(() => resolveRealPath(resolve(workspace, path)));
  if (real && realPathWithin(resolveRealPath(workspace), real)) return real;
  throw new OstrelError('forbidden', `${path} is outside the workspace; only workspace files can be uploaded.`);
}
