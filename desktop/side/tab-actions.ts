import type { SideAnswer } from '../../common/browser/side-answer.ts';
import type { SideAction, SideRequest } from '../../common/browser/side-request.ts';
import { type ToldText, told, toldLines } from '../../common/browser/told-text.ts';
import { describeStep } from './describe-step.ts';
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
