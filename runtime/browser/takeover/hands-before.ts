import type { Page } from 'playwright-core';
import type { ToolContext } from '../../tools/tool-context.ts';
import { browserOfTurn, useOf } from '../sessions/whose-browser.ts';

/** Who, besides the owner, handed the agent's page back to it. What it does there has no more rights than theirs. */
export function handsBefore(context: ToolContext, page?: Page): string | undefined {
  const { browsers } = context.services;
  const browserId = browserOfTurn(context.services, context);
  return browsers.takeovers.handsBefore(browserId, page ?? browsers.openPage(browserId, useOf(context)));
}
