import { setTimeout as sleep } from 'node:timers/promises';
import type { DescribedStep, SideAnswer } from '../../common/browser/side-answer.ts';
import { type SideAction, type SideRequest, type SideStep, workerOf } from '../../common/browser/side-request.ts';
import { retold, type ToldText, told, toldLines } from '../../common/browser/told-text.ts';
import { webSteps } from '../../common/browser/web-steps.ts';
import { errorText } from '../../common/errors.ts';
import { firstChars } from '../../common/text/cut-text.ts';
import { describeTarget } from './acting/describe-target.ts';
import { receiverOf } from './acting/enter-stored.ts';
import { personText } from './acting/hand.ts';
import { runStep } from './acting/run-step.ts';
import type { StepContext } from './acting/step-context.ts';
import { newStepGroup, releaseGroup } from './acting/step-groups.ts';
import { OpenTab } from './guard/open-tab.ts';
import { findOnPage, readAfterSteps, readAnew, readChanges } from './read-page.ts';
import { signInText } from './reading/dialog-error.ts';
import { evaluateExpression } from './reading/evaluate-expression.ts';
import { outdated } from './reading/page-element.ts';
import { pageText } from './reading/page-text.ts';
import { readField } from './reading/read-field.ts';
import { responseBody } from './reading/response-body.ts';
import { shownTexts } from './reading/shown-texts.ts';
import { takePicture } from './reading/take-picture.ts';
import { SideError } from './session/side-error.ts';
import { showMotion } from './show-motion.ts';
import type { SideWork } from './side-work.ts';
import { tabFacts } from './tab-facts.ts';
import { comeToRest, waitUntilLoaded } from './wait-until-loaded.ts';
import { onCancel, waitForPage } from './waits/wait-for-page.ts';

const longestMs = 35_000;
const loadMs = 10_000;
const betweenMs = 40;
const mayHaveRunText = told`It may have had its effect all the same, so I look before I repeat it.`;

const unreadText =
  'I have not read this tab yet, and somebody works in it. Nothing was done to it. I go by the page as it is now.';

type Act = (open: OpenTab, request: SideRequest, work: SideWork) => Promise<SideAnswer>;

/** What an agent does in one tab. */
export const tabActions: Record<Exclude<SideAction, 'tabs' | 'open' | 'close'>, Act> = {
  snapshot: (open, request, work) => (request.full ? readAnew : readChanges)(open, request, work),
  find: findOnPage,
  act,
  describe,
  screenshot: async (open, request) => ({ ok: true, ...tabFacts(open), ...(await takePicture(open, request)) }),
  text: withText(pageText),
  texts: withText(shownTexts),
  field: async (open, request) => ({ ok: true, ...tabFacts(open), ...(await readField(open, request)) }),
  console: withText(async ({ tab, view }, request) => {
    await tab.refreshHidden();
    return tab.console.text(request, view);
  }),
  network: withText(requests),
  eval: withText((open, { expression = '' }) => evaluateExpression(open, expression)),
  wait,
};

function withText(read: (open: OpenTab, request: SideRequest) => Promise<ToldText>): Act {
  return async (open, request) => {
    const text = await read(open, request);
    return { ok: true, ...tabFacts(open), text };
  };
}

/** A step that would meet another thing than the agent read is refused with the page as it is now. */
async function describe(open: OpenTab, request: SideRequest, work: SideWork): Promise<SideAnswer> {
  try {
    return await describeStep(open, request, work);
  } catch (error) {
    if (!(error instanceof SideError && error.isOutdated)) throw error;
    return { ...(await readAnew(open, request, work)), ok: false, done: 0, error: open.failure(error.message) };
  }
}

async function act(open: OpenTab, request: SideRequest, work: SideWork): Promise<SideAnswer> {
  const { tab } = open;
  work.guard.takeHeld(tab);
  const { isOutdated, ...outcome } = await runSteps(open, request, work);
  const read = isOutdated && !tab.dialog ? readAnew : readAfterSteps;
  const news = isOutdated || outcome.done > 0 ? await read(open, request, work) : {};
  const changes = toldLines([work.guard.takeHeld(tab), signInText(tab), news.changes]);
  return { ...tabFacts(open), ...news, ...outcome, ok: !outcome.error && !outcome.timeUp, ...(changes && { changes }) };
}

async function requests(open: OpenTab, request: SideRequest): Promise<ToldText> {
  const { tab, view } = open;
  const { requestId: id } = request;
  await tab.refreshHidden();
  if (id === undefined) return tab.network.text(request, view);
  const body = tab.network.has(id, view) ? await responseBody(tab.cdp, id) : undefined;
  const detail = tab.network.detail(id, body, view);
  if (detail === undefined) {
    const shown = open.text(id);
    throw new SideError(
      `There is no request ${shown} in this tab's list – list the requests again (network without requestId).`,
    );
  }
  const none = told`(No body is kept for this request – it failed, was a redirect, or the tab moved on since.)`;
  return body ? detail : toldLines([detail, none]);
}

async function wait(open: OpenTab, { wait: wanted = {}, agent }: SideRequest): Promise<SideAnswer> {
  const answer = await waitForPage(open, wanted, workerOf(agent));
  const { ok } = answer;
  return { ok, ...tabFacts(open), ...(answer.ok ? { text: answer.note } : { error: answer.error }) };
}

/** What the person has to know of a step before they say yes to it. The runtime judges it, and needs it as it is. */
async function describeStep(open: OpenTab, { steps = [] }: SideRequest, { tabs }: SideWork): Promise<SideAnswer> {
  const { tab } = open;
  const [step] = steps as [SideStep];
  const group = newStepGroup();
  try {
    if (!tab.dialog) await tab.refreshHidden();
    const target = await describeTarget({ open, group }, step);
    const others = tabs.all.filter((one) => one !== tab && one.usedAt > 0);
    const described: DescribedStep = {
      target,
      ...(await receiverOf({ open, group }, step)),
      ...(tab.dialog && { dialog: tab.dialog }),
      hidden: tab.hidden.valuesAt(tab.cdp.mainUrl),
      others: others.map(({ cdp, usedAt }) => ({ url: cdp.mainUrl, at: usedAt })),
    };
    return { ok: true, ...tabFacts(open), step: described };
  } finally {
    void releaseGroup(tab, group);
  }
}

type StepsDone = Pick<SideAnswer, 'done' | 'error' | 'personActive' | 'timeUp' | 'mayHaveRun' | 'unjudged'> & {
  done: number;
  /** The next step met another thing than the agent had read. */
  isOutdated?: true;
};

/** One after another, until one fails, the person uses the tab, or the time for one call is up. What was done stands. */
async function runSteps(open: OpenTab, request: SideRequest, work: SideWork): Promise<StepsDone> {
  const { tab } = open;
  const { steps = [], agent, motion = 'human', pace } = request;
  const group = newStepGroup();
  const context: StepContext = {
    open,
    worker: workerOf(agent),
    motion,
    pace,
    group,
    moved: (path, action, ref) => showMotion(tab, agent, { path, action, ref }, work.pointer),
  };
  const start = performance.now();
  const before = tab.network.inflight();
  let isStopped = false;
  const forget = onCancel(tab, workerOf(agent), () => void (isStopped = true));
  let done = 0;
  await tab.holdPicking(true);
  try {
    // What the agent names by a ref is known to be what it read. Later steps of the same call may come by themselves.
    const [first] = steps;
    const isRead = first?.ref !== undefined && first.named === undefined;
    if (!isRead && work.memory.isUnread(request, tab)) throw new SideError(unreadText, { isOutdated: true });
    if (!isRead && work.memory.isOthersPage(request, tab)) throw outdated('in this tab');
    for (const step of steps) {
      if (done > 0 && performance.now() - start >= longestMs) return { done, timeUp: true };
      if (isStopped) throw new SideError('Stopped.');
      if (tab.personActive()) throw new SideError(personText, { personActive: true });
      context.open = await OpenTab.enter(tab, request, work.memory);
      // What the step sends away is known before it is gone.
      if (!tab.dialog) await tab.refreshHidden();
      context.hasPressed = false;
      await runStep(context, step);
      context.hasPressed = false;
      done++;
      if (webSteps[step.action].enters && !tab.dialog) await tab.refreshHidden();
      await sleep(betweenMs);
      if (tab.navigating && !tab.dialog) await waitUntilLoaded(tab, loadMs);
    }
    await comeToRest(tab, before);
    return { done };
  } catch (error) {
    const failure = failureOf(error, open);
    // Filled in again, a field is no other than before.
    return context.hasPressed && !failure.mayHaveRun && !['fill', 'select'].includes(steps[done]?.action ?? '')
      ? { done, ...failure, error: told`${failure.error} ${mayHaveRunText}`, mayHaveRun: true }
      : { done, ...failure };
  } finally {
    forget();
    // A page that asks something in a window of its own answers neither.
    void releaseGroup(tab, group);
    void tab.holdPicking(false);
  }
}

/** Which step it was, the runtime says: to it these are a part of the agent's steps. */
function failureOf(error: unknown, open: OpenTab): Omit<StepsDone, 'done' | 'timeUp' | 'error'> & { error: ToldText } {
  const message = retold((text) => firstChars(text, 400), open.failure(errorText(error)));
  if (!(error instanceof SideError)) return { error: message };
  return {
    error: message,
    ...(error.personActive && { personActive: true }),
    ...(error.mayHaveRun && { mayHaveRun: true }),
    ...(error.unjudged && { unjudged: true }),
    ...(error.isOutdated && { isOutdated: true }),
  };
}
