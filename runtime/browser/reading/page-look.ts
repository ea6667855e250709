import type { Page } from 'playwright-core';
import type { AgentView } from '../../../common/browser/agent-view.ts';
import { retold, type ToldText } from '../../../common/browser/told-text.ts';
import { firstChars } from '../../../common/text/cut-text.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import type { PageLook } from '../sessions/browser-session.ts';

const titleMs = 1500;
const longestTitle = 300;
const longestAddress = 2000;

/** Address and title as people may read them. The page writes both, at any length, and one that hangs has no title. */
export async function pageLook(page: Page, redact: (text: string) => string): Promise<{ url: string; title: string }> {
  const shown = (text: string, longest: number) => firstChars(redact(firstChars(text, 10 * longest)), longest);
  return { url: shown(page.url(), longestAddress), title: shown(await titleOf(page), longestTitle) };
}

/** The same for its agent. */
export async function toldLook(page: Page, view: AgentView): Promise<PageLook> {
  const title = await titleOf(page);
  return { url: toldAddress(page, view), title: toldStart(page, view, title, longestTitle) };
}

export function toldAddress(page: Page, view: AgentView): ToldText {
  return toldStart(page, view, page.url(), longestAddress);
}

function toldStart(page: Page, view: AgentView, text: string, longest: number): ToldText {
  const told = view.text(firstChars(text, 10 * longest), [page.url()]);
  return retold((shown) => firstChars(shown, longest), told);
}

function titleOf(page: Page): Promise<string> {
  return answerWithin(titleMs, page.title()).catch(() => '');
}
