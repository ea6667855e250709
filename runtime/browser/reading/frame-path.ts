import type { Frame, Page, Request } from 'playwright-core';
import { attempt } from '../../../common/attempt.ts';
import { hostOfPage, type PagePath } from '../../../common/browser/agent-view.ts';
import { urlHost } from '../../../common/web-hosts.ts';

/** Who may have written what stands in a frame, when it has no address of its own. */
const writers = new WeakMap<Frame, string>();

/** From when a page is first seen. */
export function followFrames(page: Page): void {
  const note = (frame: Frame) => {
    if (hostOfPage(frame.url())) writers.set(frame, frame.url());
    else if (frame.url() === 'about:srcdoc') writers.delete(frame);
  };
  for (const frame of page.frames()) note(frame);
  page.on('framenavigated', note);
}

/** A frame without an address of its own is its parent's. */
export function addressOf(frame: Frame): string {
  const parent = frame.parentFrame();
  return parent && !urlHost(frame.url()) ? addressOf(parent) : frame.url();
}

/** The page in a frame: its address, who wrote it, and the same of the pages around it. */
export function pathOf(frame: Frame): PagePath {
  return [addressOf(frame), hostOfPage(frame.url()) ? frame.url() : (writers.get(frame) ?? ''), ...around(frame)];
}

/** The page that a document is asked for, or that asks for anything else. */
export function pathOfRequest(request: Request, page: Page): PagePath {
  // A document that has only been asked for has no frame yet, nor have requests of workers.
  const frame = attempt(() => request.frame()) ?? page.mainFrame();
  return request.isNavigationRequest() ? [request.url(), ...around(frame)] : pathOf(frame);
}

/**
 * The page whose script says something. The driver doesn't tell in which frame that is, so where other sites have one, the
 * script's own address has to do.
 */
export function pathOfScript(page: Page, script: string | undefined): PagePath {
  const url = page.url();
  const isAlone = page.frames().every((frame) => [hostOfPage(url), ''].includes(hostOfPage(frame.url())));
  return isAlone ? [url] : [url, script && hostOfPage(script) ? script : 'https://unknown.invalid'];
}

function around(frame: Frame): PagePath {
  const parent = frame.parentFrame();
  return parent ? pathOf(parent) : [];
}
