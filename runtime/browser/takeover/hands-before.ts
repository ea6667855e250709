import type { Page } from 'playwright-core';
import type { ToolContext } from '../../tools/tool-context.ts';
import { browserOfTurn } from '../sessions/whose-browser.ts';

/** Who, besides the owner, handed the agent's page back to it. What it does there has no more rights than theirs. */
export function handsBefore(
  { services, agent, runId }: Pick<ToolContext, 'services' | 'agent' | 'runId'>,
  page?: Page,
): string | undefined {
  const { browsers } = services;
  const browserId = browserOfTurn(services, { agent, runId });
  return browsers.takeovers.handsBefore(browserId, page ?? browsers.openPage(browserId));
}
