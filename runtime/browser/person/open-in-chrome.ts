import { spawn } from 'node:child_process';
import { setTimeout as sleep } from 'node:timers/promises';
import type { WindowRecord } from '../../../common/desktop/hands.ts';
import { errorText, OstrelError, throwUnavailable } from '../../../common/errors.ts';
import { countOf } from '../../../common/text/cut-text.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { type BrowserProgram, findBrowser } from '../../../machine/processes/find-browser.ts';
import { computerActor } from '../../computer/computer-actor.ts';
import { chromeFrameNote } from '../../computer/elements/render-tree.ts';
import { everything, sightOf } from '../../computer/sight/sight.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import { checkPageUrl } from '../steps/page-url.ts';
import { untrusted } from '../tools/tab-report.ts';

const searchMs = 10_000;
const lookMs = 250;
/** As the system names a browser's process. */
const processes: Record<BrowserProgram['name'], RegExp> = {
  'Google Chrome': /^(google-)?chrome/i,
  'Microsoft Edge': /^(msedge|microsoft-edge)/i,
  Chromium: /^chromium/i,
};

/** Opens the address in a new window of the person's own browser, where the agent goes on as at any other window. */
export async function openInChrome(
  context: ToolContext,
  given: string,
): Promise<{ text: string; structured: { url: string } }> {
  const { services, agent, fromPc } = context;
  const { computer, outside } = services;
  if (!computer.canControl()) {
    throwUnavailable("The person's own Chrome is reached through computer use on this PC, which this runtime has not.");
  }
  const url = checkPageUrl(given);
  const program =
    findBrowser(outside.env) ?? throwUnavailable('This PC has no Google Chrome, Microsoft Edge or Chromium.');
  const summary = `Opens ${urlHost(url) || 'a page'} in ${program.name}`;
  const doing = { agent: agent.name, agentId: agent.id, fromDevice: fromPc, summary, signal: context.signal };
  return computer.activity.run(doing, async (signal) => {
    const asking = { caller: computerActor(context), signal };
    const { hwnd, title, process } = await computer.inFront(asking, () => openWindow(context, program, url, signal));
    const { focused } = await computer.focusWindow(hwnd, asking).catch((error: unknown) => {
      // The person uses the computer now; the window stays where it is.
      if (error instanceof OstrelError && error.code === 'conflict') return { focused: false };
      throw error;
    });
    // The yes was for this very page, whatever the browser's program is called.
    const sight = sightOf(context) === everything ? everything : ({ app }: Pick<WindowRecord, 'app'>) => !app;
    const tree = await computer.uiTree({ ...asking, window: hwnd, sight });
    const cut = tree.truncated ? ' (truncated – computer.ui_tree with maxNodes or a name reads more)' : '';
    const lines = [
      `Opened in the person's own ${program.name}, window ${hwnd} "${tree.window.title || title}" – their profile and logins. I go on there with computer.ui_tree / computer.act (a password as its secret:// handle).`,
      !focused &&
        `I did not bring this window to the front; ${program.name} draws a page only in a window that is not covered.`,
      !tree.truncated && chromeFrameNote(tree.window.title, tree.text),
      `${countOf(tree.count, 'element')}${cut}. Format: role "name" [ref] #automationId = value [state] (actions) @centre-x,centre-y`,
      untrusted,
      tree.text,
      tree.shared,
    ];
    return { text: lines.filter(Boolean).join('\n'), structured: { url, window: hwnd, app: process } };
  });
}

async function openWindow(
  { services: { computer, outside } }: ToolContext,
  { name, path }: BrowserProgram,
  url: string,
  signal: AbortSignal,
): Promise<WindowRecord> {
  const before = new Set((await computer.windows({ signal })).map(({ hwnd }) => hwnd));
  const started = new AbortController();
  const browser = spawn(path, ['--new-window', url], { detached: true, stdio: 'ignore', env: outside.env });
  browser.unref();
  browser.once('error', (error) =>
    started.abort(new OstrelError('unavailable', `${name} did not start: ${errorText(error)}`)),
  );
  const ended = AbortSignal.any([signal, started.signal]);
  for (const end = performance.now() + searchMs; performance.now() < end; ) {
    const found = (await computer.windows({ signal: ended })).find(
      ({ hwnd, process, app, title }) => !before.has(hwnd) && !app && title && processes[name].test(process),
    );
    if (found) return found;
    await sleep(lookMs, undefined, { signal: ended }).catch(() => ended.throwIfAborted());
  }
  const waited = `no new window of it showed within ${searchMs / 1000} s; computer.windows lists what is open`;
  throw new OstrelError('timeout', `I started ${name}, but ${waited}.`);
}
