import type { Page } from 'playwright-core';
import { type AgentView, hostOfPage } from '../../../common/browser/agent-view.ts';
import { heldFrameText } from '../../../common/browser/held-site.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { Point } from '../../../common/pointer/timed-point.ts';
import { approveText } from '../../consent/approve-password.ts';
import { approveStep, commitChecksOn } from '../../consent/approve-step.ts';
import { entersText } from '../../consent/step-kinds.ts';
import { Yes } from '../../security/gate/yes.ts';
import type { ToolRun } from '../../tools/tool-context.ts';
import { isSiteOpen } from '../person/pass-site.ts';
import { passOwnPage } from '../places/enter-own-tab.ts';
import { pathOf } from '../reading/frame-path.ts';
import { reachedFrame, readElement, type TargetedStep } from '../reading/read-element.ts';
import { browserOfTurn, useOf } from '../sessions/whose-browser.ts';
import type { BrowserStep } from '../steps/browser-step.ts';
import { usedElsewhere } from '../steps/site-use.ts';
import { handsBefore } from '../takeover/hands-before.ts';
import type { ToolStep } from './step-fields.ts';

/** Before each of these steps in an agent's own browser. */
export function commitCheck(context: ToolRun, steps: readonly ToolStep[]) {
  const checks = commitChecksOn(context) || handsBefore(context) !== undefined;
  if (!checks && !steps.some(entersText)) return undefined;
  const { services } = context;
  const browserId = browserOfTurn(services, context);
  return async (index: number, step: BrowserStep, page: Page, timeoutMs: number) => {
    if (!checks && !entersText(step)) return Yes.to(context.agent.id);
    const { session } = await services.browsers.tabOf(browserId, undefined, useOf(context));
    // An earlier step may have led there.
    const site = hostOfPage(page.url());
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
    const call = step.offset ? undefined : context.yes;
    const before = handsBefore(context, page);
    const isRead = !before && wasRead(context, steps, step.offset);
    const reading = { target, shown, asks, isOutdated, call, isRead, before };
    const approve = async () => {
      await approveText(context, step, reading);
      return approveStep(context, { ...step, submit: steps[index]?.submit }, reading);
    };
    return approve().catch((error: unknown) => {
      // The person may answer in hours, about what is written there now.
      services.browsers.leaveForPerson(browserId, { page });
      throw error;
    });
  };
}

/** A question about a call names its site, and shows all that its steps enter and press, but for what lies at a point. */
export function wasRead({ yes }: ToolRun, steps: readonly ToolStep[], point?: Point): boolean {
  return yes.named?.site !== undefined && steps.some(entersText) && !point;
}

/** Fails where the step would reach a part of the page that is closed to the agent. */
async function requireOpenFrame(page: Page, step: TargetedStep, view: AgentView, timeoutMs: number): Promise<void> {
  if (!view.isLimited || page.frames().every((frame) => view.isOpen(pathOf(frame)))) return;
  const frame = await reachedFrame(page, step, timeoutMs);
  const site = frame && view.closedSite(pathOf(frame));
  if (site) throw new OstrelError('forbidden', heldFrameText(site));
}
