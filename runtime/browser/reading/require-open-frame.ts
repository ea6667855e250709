import type { Page } from 'playwright-core';
import type { AgentView } from '../../../common/browser/agent-view.ts';
import { heldFrameText } from '../../../common/browser/held-site.ts';
import { OstrelError } from '../../../common/errors.ts';
import { pathOf } from './frame-path.ts';
import { reachedFrame, type TargetedStep } from './read-element.ts';

/** Fails where the step would reach a part of the page that is closed to the agent. */
export async function requireOpenFrame(
  page: Page,
  step: TargetedStep,
  view: AgentView,
  timeoutMs: number,
): Promise<void> {
  if (!view.isLimited || page.frames().every((frame) => view.isOpen(pathOf(frame)))) return;
  const frame = await reachedFrame(page, step, timeoutMs);
  const site = frame && view.closedSite(pathOf(frame));
  if (site) throw new OstrelError('forbidden', heldFrameText(site));
}
