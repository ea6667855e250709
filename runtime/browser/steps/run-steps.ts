import { resolve } from 'node:path';
import type { Page } from 'playwright-core';
import { attempt } from '../../../common/attempt.ts';
import type { AgreedFacts } from '../../../common/browser/element-facts.ts';
import { OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import { clickActions } from '../../consent/step-kinds.ts';
import { siteOf } from '../../net/sites.ts';
import { actAsAgreed } from './act-as-agreed.ts';
import { actionError } from './action-error.ts';
import type { BrowserAction, BrowserStep, StepOptions, StepPoint } from './browser-step.ts';
import { chooseFiles, takesFiles } from './choose-files.ts';
import { checkPoint, clickAtPoint } from './click-at-point.ts';
import type { ActedOn } from './clicked-place.ts';
import { enterStored, type Receiver, receiverOf } from './enter-stored.ts';
import { moveToElement } from './move-pointer.ts';
import { inPageTurn } from './page-turns.ts';
import { type ActionPlace, actOnElement, actOnPage, checkStep } from './perform-action.ts';
import { pressWhereJudged } from './press-where-judged.ts';
import { actAsRead, ChangedElement, resolveTarget } from './resolve-target.ts';
import { sendsForm } from './sends-form.ts';
import { noteSiteUse } from './site-use.ts';
import { untilStopped } from './until-stopped.ts';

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
  /** It met another thing than the agent had read. */
  isOutdated?: boolean;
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
      const isOutdated = error instanceof ChangedElement;
      return { done: index, failure: message, mayHaveRun: code === 'unknown_effect', isOutdated, points };
    }
    await page.waitForLoadState('domcontentloaded', { timeout: 5000 }).catch(() => {});
  }
  return { done: steps.length, points };
}

async function runNext(page: Page, given: BrowserStep, index: number, options: RunOptions) {
  const { before, timeoutMs, workspace } = options;
  checkGoesOn(page, options);
  // The further steps may lead to other sites: the person read all of them.
  const checkBegins = () => index > 0 || options.yes?.require({ site: siteOf(page.url()) });
  checkBegins();
  const step: ReadyStep = { ...given, ...(await secretValue(page, given, options)) };
  // The person may have been asked for the secret.
  if (given.secretId) checkGoesOn(page, options);
  let acts = false;
  const inTurn: TakeStep = async (act, action = given.action) => {
    const asked = { ...given, files, action };
    const judge = async () => (await before?.(index, asked, page, timeoutMs))?.named;
    const take = async (press: () => Promise<void>, agreed?: AgreedFacts) => {
      // The person had minutes to answer.
      if (agreed) checkGoesOn(page, options);
      await inPageTurn(page, async () => {
        checkNotStopped(options);
        checkBegins();
        acts = true;
        noteSiteUse(page);
        const { target } = given;
        const run = () =>
          sendsForm(page, asked, timeoutMs, () =>
            agreed ? actAsAgreed(page, asked, agreed, timeoutMs, act) : press(),
          );
        await untilStopped(page, options.signal, () => (target ? actAsRead(page, target, timeoutMs, run) : run()));
      });
    };
    if (before && given.target && clickActions.includes(action)) {
      const target = await resolveTarget(page, given.target, timeoutMs);
      await pressWhereJudged(target, { step: asked, judge, take, act, timeoutMs });
    } else await take(act, await judge());
  };
  const files = step.files?.map((path) => uploadPath(workspace, path));
  try {
    return await runStep(page, { ...step, files }, options, inTurn);
  } catch (error) {
    // A window for a payment closes itself at the click that pays.
    if (acts && page.isClosed()) throw new OstrelError('unknown_effect', closedText, { cause: error });
    throw error;
  }
}

function checkNotStopped({ stop, signal }: RunOptions): void {
  signal?.throwIfAborted();
  const stopped = stop();
  if (stopped) throw new OstrelError('conflict', stopped);
}

function checkGoesOn(page: Page, options: RunOptions): void {
  checkNotStopped(options);
  if (page.isClosed()) throw new OstrelError('not_found', 'The tab closed.');
}

/**
 * Asks for the step where it must, then takes it, on the given element where there is one. `action` is what is really
 * done.
 */
type TakeStep = (act: (element?: ActedOn) => Promise<void>, action?: BrowserAction) => Promise<void>;

/** The step is asked for last, since a page may change its buttons as the pointer moves to them. */
async function runStep(
  page: Page,
  step: ReadyStep,
  { motion: style, pace, timeoutMs, signal }: RunOptions,
  take: TakeStep,
) {
  const { action, target, offset } = step;
  checkStep(step);
  const place: ActionPlace = { page, timeoutMs, pressMs: 0, signal };
  if (offset && atPoint.includes(action) && !target) {
    throwBadRequest('In my own browser a point (x, y) is inside an element: name it (ref, role, label, text or css).');
  }
  if (!target) {
    await take(() => actOnPage(step, place));
    return undefined;
  }
  const element = await resolveTarget(page, target, timeoutMs);
  if (offset && atPoint.includes(action)) {
    await checkPoint(element, offset, timeoutMs);
    await take((agreed = element) => clickAtPoint(agreed, step, offset, timeoutMs));
    return undefined;
  }
  const asks = action === 'upload' && !(await takesFiles(element, timeoutMs));
  const done = asks ? 'click' : action;
  const point =
    style && underPointer.includes(done) && (await moveToElement(page, element, { style, pace, timeoutMs }));
  const { receiver } = step;
  if (receiver !== undefined) {
    await take(() => enterStored(page, step, receiver, timeoutMs));
    return undefined;
  }
  const act = asks ? chooseFiles : actOnElement;
  await take((agreed = element) => act(agreed, step, { ...place, pressMs: point ? point.pressMs : 0 }), done);
  return point || undefined;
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
  const value = await secret(secretId, receiver.host, receiver.formHosts);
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
