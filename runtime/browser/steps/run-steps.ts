import { resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ElementHandle, JSHandle, Locator, Page } from 'playwright-core';
import { attempt } from '../../../common/attempt.ts';
import type { AgreedFacts } from '../../../common/browser/element-facts.ts';
import { type WebStepAction, webSteps } from '../../../common/browser/web-steps.ts';
import { errorText, OstrelError, throwBadRequest } from '../../../common/errors.ts';
import { elementName } from '../../../common/in-page/element-name.ts';
import { guardPress, type PressGuard } from '../../../common/in-page/guard-press.ts';
import { isFileField } from '../../../common/in-page/is-file-field.ts';
import { keptBackText, watchForms } from '../../../common/in-page/kept-back-form.ts';
import { elementScript, pageScript } from '../../../common/in-page/page-script.ts';
import { arrivalPause, motionSeed, planMotion, pointerPace, pressMs } from '../../../common/pointer/plan-motion.ts';
import type { MotionStyle, Point, TimedPoint } from '../../../common/pointer/timed-point.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { realPathWithin, resolveRealPath } from '../../../machine/files/real-path.ts';
import { siteOf } from '../../net/sites.ts';
import { clickedPage, type TargetedStep } from '../reading/read-element.ts';
import { actAsAgreed } from './act-as-agreed.ts';
import { actionError } from './action-error.ts';
import type { BrowserStep, StepOptions, StepPoint } from './browser-step.ts';
import type { ActedOn } from './clicked-place.ts';
import { enterStored, type Receiver, receiverOf } from './enter-stored.ts';
import { inPageTurn } from './page-turns.ts';
import { type ActionPlace, actOnElement, actOnPage, checkStep } from './perform-action.ts';
import { actAsRead, ChangedElement, resolveTarget } from './resolve-target.ts';
import { noteSiteUse } from './site-use.ts';

const presses: readonly string[] = ['click', 'double_click', 'press'];
const answerMs = 1500;
const places = new WeakMap<Page, Point>();
const moveMs = 3000;
const middleOfWindow = { x: 640, y: 400 };
const movedText = 'Another page came into the tab during this step, so it may have run. I look before I repeat it.';

const unjudgedText = 'Other pages kept coming to where this step goes, so nothing was done. I look again.';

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
    if (before && given.target && webSteps[action].by === 'click') {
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
type TakeStep = (act: (element?: ActedOn) => Promise<void>, action?: WebStepAction) => Promise<void>;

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
  const isAtPoint = offset !== undefined && webSteps[action].needs === 'place';
  if (isAtPoint && !target) {
    throwBadRequest('In my own browser a point (x, y) is inside an element: name it (ref, role, label, text or css).');
  }
  if (!target) {
    await take(() => actOnPage(step, place));
    return undefined;
  }
  const element = await resolveTarget(page, target, timeoutMs);
  if (isAtPoint) {
    await checkPoint(element, offset, timeoutMs);
    await take((agreed = element) => clickAtPoint(agreed, step, offset, timeoutMs));
    return undefined;
  }
  const asks = action === 'upload' && !(await takesFiles(element, timeoutMs));
  const done = asks ? 'click' : action;
  const isUnderPointer = webSteps[done].needs === 'place' || webSteps[done].by === 'click';
  const point = style && isUnderPointer && (await moveToElement(page, element, { style, pace, timeoutMs }));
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

/** False for a button, behind which most sites keep the file field. */
function takesFiles(element: Locator, timeout: number): Promise<boolean> {
  return element.evaluate(elementScript(isFileField), undefined, { timeout });
}

/** Presses a button that asks for files, and gives it these. */
async function chooseFiles(
  element: ActedOn,
  { files = [] }: BrowserStep,
  { page, timeoutMs: timeout, pressMs: delay }: ActionPlace,
): Promise<void> {
  const asked = page.waitForEvent('filechooser', { timeout }).catch(() => undefined);
  await element.click({ timeout, delay });
  const chooser = await asked;
  if (!chooser) {
    const text = 'It was clicked and asked for no file. I name the button that does, or the file field by css.';
    throw new OstrelError('conflict', text);
  }
  await chooser.setFiles(files, { timeout });
}

async function checkPoint(element: Locator, point: Point, timeout: number): Promise<void> {
  const box = await element.boundingBox({ timeout }).catch(() => null);
  if (!box || (point.x <= box.width && point.y <= box.height)) return;
  const [x, y, width, height] = [point.x, point.y, box.width, box.height].map(Math.round);
  throwBadRequest(`The point ${x},${y} is outside the element (${width}×${height}).`);
}

async function clickAtPoint(
  element: ActedOn,
  { action }: BrowserStep,
  position: Point,
  timeout: number,
): Promise<void> {
  if (action === 'double_click') return element.dblclick({ position, timeout });
  if (action === 'hover') return element.hover({ position, timeout });
  return element.click({ position, timeout, button: action === 'right_click' ? 'right' : 'left' });
}

/**
 * The driver goes on waiting for a button, and typing, after nobody wants it any more. So the page takes no press and no key
 * from the stop on, until the driver is through.
 */
async function untilStopped(page: Page, signal: AbortSignal | undefined, act: () => Promise<void>): Promise<void> {
  const guards: Promise<JSHandle<PressGuard> | undefined>[] = [];
  const shut = () => {
    // It never says this of what it shows.
    const script = pageScript(guardPress, () => null, { name: 'stopped' });
    for (const frame of page.frames()) guards.push(frame.evaluateHandle<PressGuard>(script).catch(() => undefined));
  };
  signal?.addEventListener('abort', shut, { once: true });
  try {
    await act();
    signal?.throwIfAborted();
  } finally {
    signal?.removeEventListener('abort', shut);
    for (const guard of await Promise.all(guards)) void guard?.evaluate((one) => one.end()).catch(() => {});
  }
}

/** Takes a step, which fails where the browser keeps the form back that it would send. */
async function sendsForm(
  page: Page,
  { action, target }: BrowserStep,
  timeout: number,
  act: () => Promise<void>,
): Promise<void> {
  if (!presses.includes(action)) return act();
  const pressed = target ? await resolveTarget(page, target, timeout) : page.locator(':root');
  const watching = pressed.evaluateHandle(elementScript(watchForms, elementName), undefined, { timeout });
  const watch = await answerWithin(timeout, watching).catch(() => undefined);
  await act();
  // A page that went on to the next one has sent it.
  const ended =
    watch &&
    answerWithin(
      answerMs,
      watch.evaluate((one) => one.end()),
    );
  const problem = keptBackText((await ended?.catch(() => undefined)) ?? []);
  void watch?.dispose().catch(() => {});
  if (problem) throw new OstrelError('conflict', problem);
}

interface Motion {
  style: MotionStyle;
  pace?: number;
  timeoutMs: number;
}

/** Takes the page's mouse to the middle of an element, as a hand would. Nothing for an element without a place. */
async function moveToElement(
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

interface Press {
  step: TargetedStep;
  /** What the person agreed to; nothing when nobody had to be asked. */
  judge(): Promise<AgreedFacts | undefined>;
  /** Once it is the step's turn on the page. */
  take(press: () => Promise<void>, agreed?: AgreedFacts): Promise<void>;
  act(element: ElementHandle): Promise<void>;
  timeoutMs: number;
}

class Moved extends Error {}

/**
 * A press that was found harmless goes to the page in which it was judged, be it that of a frame. Where another one has
 * come, or the button was drawn anew, it is judged again.
 */
async function pressWhereJudged(target: Locator, { step, judge, take, act, timeoutMs }: Press): Promise<void> {
  const latest = performance.now() + timeoutMs;
  const look = async () => {
    const element = await target.elementHandle({ timeout: timeoutMs });
    // A page that is just going has none.
    const page = element && (await clickedPage(element, step, timeoutMs).catch(() => undefined));
    return { element, page };
  };
  for (;;) {
    const judged = await look();
    const agreed = await judge();
    const press = async () => {
      const { element, page } = await look();
      if (!element || !(await answerWithin(timeoutMs, isSame(page, judged.page)))) throw new Moved(unjudgedText);
      await act(element);
    };
    try {
      return await take(press, agreed);
    } catch (error) {
      const isAnew = error instanceof Moved || /not attached to the dom/i.test(errorText(error));
      if (!agreed && isAnew && performance.now() < latest) continue;
      if (/context was destroyed/i.test(errorText(error)))
        throw new OstrelError('unknown_effect', movedText, { cause: error });
      throw error;
    }
  }
}

/** What belongs to two pages can't meet in one script. */
async function isSame(page?: JSHandle<Document> | null, other?: JSHandle<Document> | null): Promise<boolean> {
  if (!page || !other) return false;
  return page.evaluate((one, another) => one === another, other).catch(() => false);
}
