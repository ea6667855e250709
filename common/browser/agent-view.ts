import { domainAllowed, urlHost } from '../web-hosts.ts';
import type { HiddenBySite } from './hidden-by-site.ts';
import { secretFieldRules } from './secret-field-rules.ts';
import { shownAddress } from './shown-address.ts';
import type { ToldText } from './told-text.ts';

/** The address of the document that says something, then those of the documents around it. */
export type PagePath = readonly string[];

/** For a text as it is, a page's outline, or a log. */
type Hiding = 'redact' | 'redactWords' | 'redactLong' | 'redactLog';

const takesPayments = new RegExp(secretFieldRules.paymentHosts);
const longestAddress = 2000;

/**
 * What an agent may know of the pages in a browser: nothing of a site that is not open to it, be it a tab, a frame in an
 * open page or a line of a log; and of the others nothing that stands in secret fields.
 */
export class AgentView {
  constructor(
    readonly hidden: HiddenBySite,
    /** Whether a site is open to the agent; missing where all are. */
    private readonly isOpenSite?: (site: string) => boolean,
  ) {}

  /** False when every page is open. */
  get isLimited(): boolean {
    return this.isOpenSite !== undefined;
  }

  /** The site that keeps the agent from a document: its own, or that of one around it. */
  closedSite(page: PagePath): string | undefined {
    if (!this.isOpenSite) return undefined;
    let around: string | undefined;
    for (const site of page.map(hostOfPage).filter(Boolean).reverse()) {
      // Shops have the card in a frame of whoever takes the payment; nobody sees into its fields anyway.
      const isPart = around !== undefined && (domainAllowed([around], site) || takesPayments.test(site));
      if (!isPart && !this.isOpenSite(site)) return site;
      around = site;
    }
    return undefined;
  }

  isOpen(page: PagePath): boolean {
    return this.closedSite(page) === undefined;
  }

  /** Empty for a page that is closed. */
  text(text: string, page: PagePath, hide: Hiding = 'redact'): ToldText {
    return (this.isOpen(page) ? this.hidden[hide](text, page[0] ?? '') : '') as ToldText;
  }

  /** What stands in a field that the person lets the agent read. Empty for a page that is closed. */
  allowed(text: string, page: PagePath): ToldText {
    return (this.isOpen(page) ? text : '') as ToldText;
  }

  /** Where a page is: of one that is closed, its site. */
  address(page: PagePath): ToldText {
    const [address = ''] = page;
    if (!this.isOpen(page)) return (this.closedSite(page) ?? '') as ToldText;
    return this.text(shownAddress(address, { longest: longestAddress }), page);
  }
}

/** Empty for an address that is of no site. */
export function hostOfPage(address: string): string {
  return address === 'null' ? '' : urlHost(address.replace(/^blob:/, ''));
}

/** What stands in an outline in place of a frame that is closed to the agent. */
export function closedFrameText(site: string): string {
  return `(shows ${site}, which is not open to me – browser.open on it, and the app asks the person first)`;
}
