import type { Frame, Page } from 'playwright-core';
import { type AgentView, closedFrameText } from '../../../common/browser/agent-view.ts';
import { isHumanCheckPage } from '../../../common/browser/human-check.ts';
import { retold, told } from '../../../common/browser/told-text.ts';
import { writtenText } from '../../../common/browser/written-text.ts';
import { OstrelError } from '../../../common/errors.ts';
import { tryParseJson } from '../../../common/json.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';
import type { BrowserSession } from '../sessions/browser-session.ts';
import {
  type BrowserSessions,
  isInOtherHands,
  openPages,
  pageInHand,
  takeInHand,
} from '../sessions/browser-sessions.ts';
import { actionError } from '../steps/action-error.ts';
import { noteRead } from './as-read.ts';
import { pathOf } from './frame-path.ts';
import { maskSnapshot } from './mask-snapshot.ts';
import { toldAddress, toldLook } from './page-look.ts';
import type { PageMark, PageReview, PageState } from './page-state.ts';
import { reviewChanges } from './review-changes.ts';
import { readSecretFields } from './secret-fields.ts';

const longest = 24_000;
const answerMs = 2000;
const unknown = '(could not be read)';

/** Reads pages for their agent, and remembers what it saw. */
export class PageReader {
  constructor(
    private readonly sessions: BrowserSessions,
    /** Waits until the page rests. */
    readonly settle: (session: BrowserSession, page: Page) => Promise<void>,
    /** Why its agent may not see the browser now. */
    private readonly hiddenBy: (browserId: string) => string | undefined,
  ) {}

  /** With `limit`, more of a long page than the agent is shown. */
  async state(session: BrowserSession, page: Page, limit?: number): Promise<PageState> {
    const view = session.viewOf(page);
    await noteRead(page, limit === undefined ? 'page' : 'part');
    const read = await readSnapshot(page, view, limit).catch((error: unknown) => {
      throw actionError(error);
    });
    const secrets = await readSecretFields(page, session.hidden);
    const snapshot = view.text(maskSnapshot(read.text, secrets), [page.url()], 'redactLong');
    const look = await toldLook(page, view);
    session.texts.set(page, snapshot);
    session.looks.set(page, look);
    const state = { tab: this.sessions.idOf(session, page), ...look, snapshot, truncated: read.truncated };
    return isHumanCheckPage(state) ? { ...state, humanCheck: true } : state;
  }

  mark(session: BrowserSession, page: Page, part?: string): PageMark {
    const { texts, looks, context } = session;
    const url = toldAddress(page, session.viewOf(page));
    return { url, text: texts.get(page), look: looks.get(page), pages: new Set(context.pages()), part };
  }

  /** The page after the steps, or the tab that they opened. */
  async review(session: BrowserSession, before: Page, mark: PageMark, full?: boolean): Promise<PageReview> {
    await this.settle(session, before);
    const page =
      (await openedSince(session, before, mark)) ??
      (before.isClosed() ? await pageBehind(session, before, mark) : before);
    if (!page) {
      this.sessions.changed(session.browserId);
      throw new OstrelError('not_found', 'The tab closed after the action. Open a page again with browser.open.');
    }
    const tab = this.sessions.idOf(session, page);
    takeInHand(session, page, mark.part);
    this.sessions.changed(session.browserId);
    const isOther = page !== before;
    if (isOther) await this.settle(session, page);

    const urlBefore = mark.look?.url ?? mark.url;
    const newTab = isOther ? { newTab: true as const } : {};
    const state = await this.state(session, page).catch(() => undefined);
    const hiddenBy = this.hiddenBy(session.browserId);
    if (hiddenBy !== undefined) {
      // What the agent has not seen stays news for its next look.
      session.texts.delete(page);
      session.looks.delete(page);
      const changes = { text: retold(() => hiddenBy), full: false, added: 0, removed: 0 };
      const look = { tab, url: mark.url, title: told``, snapshot: told``, truncated: false };
      return { ...look, changed: false, urlChanged: false, changes };
    }
    if (!state) {
      const text = told`The page is still loading – browser.snapshot reads it once it is there.`;
      const address = toldAddress(page, session.viewOf(page));
      const look = { tab, url: address, title: told``, snapshot: told``, truncated: false };
      const changes = { text, full: false, added: 0, removed: 0 };
      return { ...look, changed: true, urlChanged: address !== urlBefore, changes, ...newTab };
    }
    const { url, title, snapshot } = state;
    const urlChanged = url !== mark.url;
    const changes = reviewChanges({
      before: isOther ? undefined : mark.text,
      after: snapshot,
      urlBefore,
      url,
      titleBefore: mark.look?.title,
      title,
      full,
    });
    return { ...state, changed: isOther || urlChanged || snapshot !== mark.text, urlChanged, changes, ...newTab };
  }
}

/** The one that opened it, as for a sign-in. */
async function pageBehind(session: BrowserSession, closed: Page, { part }: PageMark): Promise<Page | undefined> {
  return (await closed.opener()) ?? pageInHand(session, part);
}

/** The newest tab that the steps opened. Another part of the agent may have opened some, too. */
async function openedSince(
  session: BrowserSession,
  before: Page,
  { pages, part }: PageMark,
): Promise<Page | undefined> {
  const opened = openPages(session).filter((page) => !pages.has(page));
  const openers = await Promise.all(opened.map((page) => page.opener()));
  const isOthers = (page: Page | null | undefined) => Boolean(page && isInOtherHands(session, page, part));
  return opened.findLast((page, at) => !isOthers(page) && (openers[at] === before || !isOthers(openers[at])));
}

/** The page as an outline of roles, names, values and refs. */
async function readSnapshot(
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

const fieldsMs = 1500;
const mostFields = 100;
const longestField = 20_000;
const fieldLine = /^(\s*- '?textbox\b.*\]'?: )(.*)$/;

/** The driver's outline has what stands in a field on one line. Here long texts get their lines back. */
async function withWrittenLines(page: Page, outline: string): Promise<string> {
  if (!outline.split('\n').some((line) => fieldLine.test(line))) return outline;
  const written = new Map<string, string>();
  const read = page.frames().map(async (frame) => {
    const values = frame
      .locator('textarea')
      .evaluateAll(
        (fields, [most, letters]) =>
          fields.slice(0, most).map((field) => (field as HTMLTextAreaElement).value.slice(0, letters)),
        [mostFields, longestField] as const,
      );
    for (const value of await answerWithin(fieldsMs, values).catch(() => [])) written.set(flat(value), value);
  });
  await Promise.all(read);
  return outline.replace(new RegExp(fieldLine, 'gm'), (line, field: string, shown: string) => {
    const value = written.get(flat(shown.startsWith('"') ? String(tryParseJson(shown) ?? shown) : shown));
    return value && /[\r\n]/.test(value.trim()) ? field + writtenText(value) : line;
  });
}

/** As the driver shows it. */
function flat(text: string): string {
  return oneLine(text.replace(/[\u200b\u00ad]/g, ''));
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

/** Reads the outline of a page, and leaves out what frames show that are closed to the agent. */
async function withoutClosedFrames(page: Page, view: AgentView, read: () => Promise<string>): Promise<string> {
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
