import type { Frame, Page } from 'playwright-core';
import { answerWithin } from '../../../common/time/answer-within.ts';
import { tryParseUrl } from '../../../common/web-hosts.ts';

const answerMs = 1500;
const read = `[...document.querySelectorAll('input[type=password]')].map((field) => field.value)`;

interface SitePasswords {
  host: string;
  values: string[];
}

/** What stands in a page's password fields, under the site that each frame is of. The page's own come last. */
export function readPasswords(page: Page): Promise<SitePasswords[]> {
  return Promise.all(
    page
      .frames()
      .reverse()
      .map(async (frame) => {
        const values = await answerWithin(answerMs, frame.evaluate<unknown>(read)).catch(() => []);
        return { host: siteHost(frame), values: Array.isArray(values) ? values.filter(isPassword).slice(0, 20) : [] };
      }),
  );
}

/** A frame without an address of its own is its parent's. */
function siteHost(frame: Frame | null): string {
  return frame ? tryParseUrl(frame.url())?.hostname || siteHost(frame.parentFrame()) : '';
}

function isPassword(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= 500;
}
