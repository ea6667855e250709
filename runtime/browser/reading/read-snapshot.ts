import type { Page } from 'playwright-core';
import type { AgentView } from '../../../common/browser/agent-view.ts';
import { withWrittenLines } from './with-written-lines.ts';
import { withoutClosedFrames } from './without-closed-frames.ts';

const longest = 24_000;

/** The page as an outline of roles, names, values and refs. */
export async function readSnapshot(
  page: Page,
  view: AgentView,
  limit = longest,
): Promise<{ text: string; truncated: boolean }> {
  const read = () => page.ariaSnapshot({ mode: 'ai', timeout: 15_000 });
  const text = await withWrittenLines(page, withoutNoise(await withoutClosedFrames(page, view, read)));
  if (text.length <= limit) return { text, truncated: false };
  const end = text.lastIndexOf('\n', limit);
  const shown = text.slice(0, end > 0 ? end : limit);
  const more = `… (snapshot truncated: ${text.length - limit} more characters – use browser.extract or act on what is visible, then snapshot again)`;
  return { text: `${shown}\n${more}`, truncated: true };
}

/**
 * Leaves out what an agent can do nothing with: boxes around other elements, the letters of icon fonts, and that links
 * and buttons can be clicked.
 */
export function withoutNoise(outline: string): string {
  const boxes: number[] = [];
  const lines: string[] = [];
  for (const line of outline.split('\n')) {
    const indent = line.search(/\S|$/);
    while ((boxes.at(-1) ?? -1) >= indent) boxes.pop();
    if (/^\s*- generic( \[active\])?( \[ref=\w+\])?:$/.test(line)) boxes.push(indent);
    else lines.push(withoutIcons(line.slice(2 * boxes.length)));
  }
  return lines.filter((line) => !/^\s*- text$/.test(line)).join('\n');
}

function withoutIcons(line: string): string {
  const plain = line.replace(/^(\s*- '?(?:link|button)\b.*\]) \[cursor=pointer\]/, '$1');
  if (!/\p{Co}/u.test(plain)) return plain;
  return plain
    .replace(/:[\s\p{Co}]+$/u, '')
    .replace(/\p{Co}\s*/gu, '')
    .replace(/^(\s*- '?\w+) ""/, '$1');
}
