import type { DescribedStep, SideAnswer } from '../../common/browser/side-answer.ts';
import type { SideAction, SideRequest, SideStep } from '../../common/browser/side-request.ts';
import { type ToldText, told, toldLines } from '../../common/browser/told-text.ts';
import { describeTarget } from './acting/describe-target.ts';
import { receiverOf } from './acting/enter-stored.ts';
import { newStepGroup, releaseGroup } from './acting/step-groups.ts';
import type { OpenTab } from './guard/open-tab.ts';
import { findOnPage, readAfterSteps, readAnew, readChanges } from './read-page.ts';
import { signInText } from './reading/dialog-error.ts';
import { evaluateExpression } from './reading/evaluate-expression.ts';
import { pageText } from './reading/page-text.ts';
import { readField } from './reading/read-field.ts';
import { responseBody } from './reading/response-body.ts';
import { shownTexts } from './reading/shown-texts.ts';
import { takePicture } from './reading/take-picture.ts';
import { runSteps } from './run-steps.ts';
import { SideError } from './session/side-error.ts';
import type { SideWork } from './side-work.ts';
import { tabFacts } from './tab-facts.ts';
import { waitForPage } from './waits/wait-for-page.ts';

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
  return { ...tabFacts(open), ...news, ...outcome, ok: !outcome.error, ...(changes && { changes }) };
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
  const answer = await waitForPage(open, wanted, agent.id);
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
