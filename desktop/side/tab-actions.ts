import type { SideAnswer } from '../../common/browser/side-answer.ts';
import type { SideAction, SideRequest } from '../../common/browser/side-request.ts';
import { describeStep } from './describe-step.ts';
import { findOnPage, readAfterSteps, readAnew, readChanges } from './read-page.ts';
import { signInText } from './reading/dialog-error.ts';
import { evaluateExpression } from './reading/evaluate-expression.ts';
import { pageText } from './reading/page-text.ts';
import { responseBody } from './reading/response-body.ts';
import { shownTexts } from './reading/shown-texts.ts';
import { takePicture } from './reading/take-picture.ts';
import { runSteps } from './run-steps.ts';
import { SideError } from './session/side-error.ts';
import type { SideTab } from './session/side-tab.ts';
import type { SideWork } from './side-work.ts';
import { tabFacts } from './tab-facts.ts';
import { waitForPage } from './waits/wait-for-page.ts';

type Act = (tab: SideTab, request: SideRequest, work: SideWork) => Promise<SideAnswer>;

/** What an agent does in one tab. */
export const tabActions: Record<Exclude<SideAction, 'tabs' | 'open' | 'close'>, Act> = {
  snapshot: (tab, request, work) => (request.full ? readAnew : readChanges)(tab, request, work),
  find: findOnPage,
  act,
  describe: describeStep,
  screenshot: async (tab, request) => ({ ok: true, ...tabFacts(tab), ...(await takePicture(tab, request)) }),
  text: withText(pageText),
  texts: withText(async (tab) => JSON.stringify(await shownTexts(tab))),
  console: withText(async (tab, request) => {
    await tab.refreshHidden();
    return tab.console.text(request, redactLog(tab));
  }),
  network: withText(requests),
  eval: withText((tab, { expression = '' }) => evaluateExpression(tab, expression)),
  wait,
};

function withText(read: (tab: SideTab, request: SideRequest) => Promise<string>): Act {
  return async (tab, request) => {
    const text = await read(tab, request);
    return { ok: true, ...tabFacts(tab), text };
  };
}

function redactLog({ hidden, cdp }: SideTab) {
  return (text: string) => hidden.redactLog(text, cdp.mainUrl);
}

async function act(tab: SideTab, request: SideRequest, work: SideWork): Promise<SideAnswer> {
  work.guard.takeHeld(tab);
  const outcome = await runSteps(tab, request, work);
  const news = outcome.done > 0 ? await readAfterSteps(tab, request, work) : {};
  const changes = [work.guard.takeHeld(tab), signInText(tab), news.changes].filter(Boolean).join('\n');
  return { ...tabFacts(tab), ...news, ...outcome, ok: !outcome.error, ...(changes && { changes }) };
}

async function requests(tab: SideTab, request: SideRequest): Promise<string> {
  const { requestId: id } = request;
  await tab.refreshHidden();
  if (id === undefined) return tab.network.text(request, redactLog(tab));
  const body = tab.network.has(id) ? await responseBody(tab.cdp, id) : undefined;
  const detail = tab.network.detail(id, body, redactLog(tab));
  if (detail === undefined) {
    const shown = redactLog(tab)(id);
    throw new SideError(
      `There is no request ${shown} in this tab's list – list the requests again (network without requestId).`,
    );
  }
  const none = '(No body is kept for this request – it failed, was a redirect, or the tab moved on since.)';
  return body ? detail : `${detail}\n${none}`;
}

async function wait(tab: SideTab, { wait: wanted = {}, agent }: SideRequest): Promise<SideAnswer> {
  const answer = await waitForPage(tab, wanted, agent.id);
  const { ok } = answer;
  return { ok, ...tabFacts(tab), ...(answer.ok ? { text: answer.note } : { error: answer.error }) };
}
