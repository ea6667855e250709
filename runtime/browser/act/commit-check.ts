import type { Page } from 'playwright-core';
import { siteOf } from '../../../common/browser/agent-view.ts';
import { approveStep, commitChecksOn } from '../../consent/approve-step.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { isSiteOpen } from '../person/pass-site.ts';
import { passOwnPage } from '../places/enter-own-tab.ts';
import { readElement } from '../reading/read-element.ts';
import { requireOpenFrame } from '../reading/require-open-frame.ts';
import { browserOfTurn } from '../sessions/whose-browser.ts';
import type { BrowserStep } from '../steps/browser-step.ts';
import { usedElsewhere } from '../steps/site-use.ts';

/** Before each step in an agent's own browser. `submits` has what the agent says of each. */
export function commitCheck(context: ToolRun, submits: readonly (boolean | undefined)[]) {
  if (!commitChecksOn(context)) return undefined;
  const { services } = context;
  const browserId = browserOfTurn(services, context);
  return async (index: number, step: BrowserStep, page: Page, timeoutMs: number) => {
    const { session } = await services.browsers.tabOf(browserId);
    // An earlier step may have led there.
    const site = siteOf(page.url());
    if (!isSiteOpen(context, site)) await passOwnPage(context, site);
    await requireOpenFrame(page, step, session.viewOf(page), timeoutMs);
    const target = async () => {
      const facts = await readElement(page, step, timeoutMs);
      await services.browsers.refreshHidden(session, page);
      return facts;
    };
    const shown = (text: string) => session.hidden.redact(text, page.url());
    const asks = session.questions.allowed;
    const isOutdated = (since: number) => usedElsewhere(page, since);
    const reading = { target, shown, asks, isOutdated, call: step.offset ? undefined : context.yes };
    return approveStep(context, { ...step, submit: submits[index] }, reading).catch((error: unknown) => {
      // The person may answer in hours, about what is written there now.
      services.browsers.leaveForPerson(browserId, page);
      throw error;
    });
  };
}
