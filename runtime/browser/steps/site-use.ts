import type { BrowserContext, Page } from 'playwright-core';
import { registrableDomain } from '../../net/sites.ts';

interface Use {
  page: Page;
  /** In milliseconds since 1970, as pages count. */
  at: number;
}

/** The last uses of each site by two tabs of a browser, newest first. */
const uses = new WeakMap<BrowserContext, Map<string, Use[]>>();

/** A tab did something on its site. What other tabs show of it, such as a basket, may be out of date from now on. */
export function noteSiteUse(page: Page): void {
  const site = registrableDomain(page.url());
  if (!site) return;
  const sites = uses.get(page.context()) ?? new Map<string, Use[]>();
  const others = sites.get(site)?.filter((use) => use.page !== page) ?? [];
  uses.set(page.context(), sites.set(site, [{ page, at: Date.now() }, ...others].slice(0, 2)));
}

/** Whether another tab used the page's site since then. */
export function usedElsewhere(page: Page, since: number): boolean {
  const found = uses.get(page.context())?.get(registrableDomain(page.url()) ?? '') ?? [];
  return found.some((use) => use.page !== page && use.at > since);
}
