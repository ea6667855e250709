import type { Frame, Page } from 'playwright-core';
import { type AgentView, closedFrameText } from '../../../common/browser/agent-view.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { pathOf } from './frame-path.ts';

const answerMs = 2000;
const unknown = '(could not be read)';

/** Reads the outline of a page, and leaves out what frames show that are closed to the agent. */
export async function withoutClosedFrames(page: Page, view: AgentView, read: () => Promise<string>): Promise<string> {
  const closed = new Map<Frame, string>();
  const look = () => {
    for (const frame of page.frames()) {
      const site = view.closedSite(pathOf(frame));
      if (site) closed.set(frame, site);
    }
  };
  // A page may put another one in their place meanwhile.
  if (view.isLimited) look();
  const outline = await read();
  if (view.isLimited) look();
  if (closed.size === 0) return outline;

  const lines: string[] = [];
  let closedAt = Infinity;
  for (const line of outline.split('\n')) {
    const indent = line.search(/\S|$/);
    if (indent > closedAt) continue;
    closedAt = Infinity;
    const [, ref] = /^\s*- iframe\b.*\[ref=(\w+)\]/.exec(line) ?? [];
    const frame = ref === undefined ? undefined : await frameIn(page, ref);
    const why = frame === undefined ? '' : frame ? closedText(closed.get(frame)) : unknown;
    if (why) closedAt = indent;
    lines.push(why ? `${line.replace(/:$/, '')}: ${why}` : line);
  }
  return lines.join('\n');
}

function closedText(site: string | undefined): string {
  return site === undefined ? '' : closedFrameText(site);
}

/** Null when nobody can say. */
async function frameIn(page: Page, ref: string): Promise<Frame | null> {
  const find = async () => (await page.getByRef(ref).elementHandle({ timeout: answerMs }))?.contentFrame() ?? null;
  return answerWithin(answerMs, find()).catch(() => null);
}
