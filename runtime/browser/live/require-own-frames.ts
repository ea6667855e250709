import type { CDPSession, Frame, Page } from 'playwright-core';
import type { InputCommand } from '../../../common/browser/input-commands.ts';
import { isOnSite, requireOnSite } from '../../../common/browser/shown-site.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { urlHost } from '../../../common/web-hosts.ts';

const answerMs = 1000;
/** Of a frame that another process draws. */
const elsewhere = 'https://unknown.invalid';

/** Fails where a press or a key would go to a frame of another site, which the page may have brought along. */
export async function requireOwnFrames(
  { page, devtools }: { page: Page; devtools: Pick<CDPSession, 'send'> },
  { method, params }: InputCommand,
  site: string,
): Promise<void> {
  const foreign = page.frames().filter((frame) => urlHost(frame.url()) && !isOnSite(frame.url(), site));
  const ends = ['mouseMoved', 'mouseReleased', 'keyUp'].includes(String(params.type));
  if (foreign.length === 0 || ends) return;
  if (method === 'Input.dispatchMouseEvent') {
    const url = await answerWithin(answerMs, addressAt(devtools, Number(params.x), Number(params.y)));
    if (url !== undefined) requireOnSite(url, site);
    return;
  }
  // One that doesn't answer may be the one that has the keyboard.
  const focused = await Promise.all(foreign.map((frame) => hasKeyboard(frame).catch(() => true)));
  if (focused.includes(true)) requireOnSite(elsewhere, site);
}

function hasKeyboard(frame: Frame): Promise<boolean> {
  return answerWithin(
    answerMs,
    frame.evaluate(() => document.hasFocus()),
  );
}

interface FrameTree {
  frame: { id: string; url: string };
  childFrames?: FrameTree[];
}

/** The address of the frame at the point; nothing where the page itself is there. */
async function addressAt(devtools: Pick<CDPSession, 'send'>, left: number, top: number): Promise<string | undefined> {
  const { cssLayoutViewport } = await devtools.send('Page.getLayoutMetrics');
  const x = Math.round(left + cssLayoutViewport.pageX);
  const y = Math.round(top + cssLayoutViewport.pageY);
  const { backendNodeId, frameId } = await devtools.send('DOM.getNodeForLocation', { x, y });
  const { node } = await devtools.send('DOM.describeNode', { backendNodeId });
  const { frameTree } = await devtools.send('Page.getFrameTree');
  const hit = node.frameId ?? frameId;
  if (hit === frameTree.frame.id) return undefined;
  const url = framesIn(frameTree).find(({ id }) => id === hit)?.url ?? elsewhere;
  // One without an address of its own is written by the page.
  return urlHost(url) ? url : undefined;
}

function framesIn({ frame, childFrames = [] }: FrameTree): FrameTree['frame'][] {
  return [frame, ...childFrames.flatMap(framesIn)];
}
