import type { Page } from 'playwright-core';
import { isHumanCheckPage } from '../../../common/browser/human-check.ts';
import { retold, told } from '../../../common/browser/told-text.ts';
import { OstrelError } from '../../../common/errors.ts';
import type { BrowserSession } from '../sessions/browser-session.ts';
import { type BrowserSessions, openPages } from '../sessions/browser-sessions.ts';
import { actionError } from '../steps/action-error.ts';
import { noteRead } from './as-read.ts';
import { maskSnapshot } from './mask-snapshot.ts';
import { toldAddress, toldLook } from './page-look.ts';
import type { PageMark, PageReview, PageState } from './page-state.ts';
import { readSnapshot } from './read-snapshot.ts';
import { reviewChanges } from './review-changes.ts';
import { readSecretFields } from './secret-fields.ts';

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

  mark(session: BrowserSession, page: Page): PageMark {
    const { texts, looks, context } = session;
    const url = toldAddress(page, session.viewOf(page));
    return { url, text: texts.get(page), look: looks.get(page), pages: new Set(context.pages()) };
  }

  /** The page after the steps, or the tab that they opened. */
  async review(session: BrowserSession, before: Page, mark: PageMark, full?: boolean): Promise<PageReview> {
    await this.settle(session, before);
    const open = openPages(session);
    const page = open.findLast((one) => !mark.pages.has(one)) ?? (before.isClosed() ? open.at(-1) : before);
    if (!page) {
      this.sessions.changed(session.browserId);
      throw new OstrelError('not_found', 'The tab closed after the action. Open a page again with browser.open.');
    }
    const tab = this.sessions.idOf(session, page);
    session.active = page;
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
