import type { BrowserContext, Frame, Page } from 'playwright-core';
import type { HiddenBySite } from '../../../common/browser/hidden-by-site.ts';
import { secretFieldRules } from '../../../common/browser/secret-field-rules.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import {
  isPageField,
  isSecretField,
  readSecretFields,
  watchSecretFields,
} from '../../../common/in-page/secret-fields.ts';
import { urlHost } from '../../../common/web-hosts.ts';
import { askFrames } from '../reading/evaluate-in-frames.ts';

const reportName = '__otObserveHiddenFields';

const watcher = pageScript(
  watchSecretFields,
  reportName,
  isPageField,
  isSecretField,
  readSecretFields,
  secretFieldRules,
);
const reader = pageScript(readSecretFields, isSecretField, secretFieldRules);

/** Learns what is typed into secret fields of all pages, those already open among them. */
export async function observeSecretFields(context: BrowserContext, hidden: HiddenBySite): Promise<void> {
  await context.exposeBinding(reportName, ({ frame }, values: unknown, typing: unknown) =>
    hidden.learn(Array.isArray(values) ? values : [], addressOf(frame), typing === true),
  );
  await context.addInitScript(watcher);
  const frames = context.pages().flatMap((page) => page.frames());
  await Promise.allSettled(frames.map((frame) => frame.evaluate(watcher)));
}

/** What stands in the page's secret fields now. */
export async function readHiddenFields(page: Page, hidden: HiddenBySite): Promise<void> {
  for (const { frame, answer } of await askFrames<unknown>(page, reader)) {
    hidden.learn(Array.isArray(answer) ? answer : [], addressOf(frame));
  }
}

/** A frame without an address of its own is its parent's. */
function addressOf(frame: Frame): string {
  const parent = frame.parentFrame();
  return parent && !urlHost(frame.url()) ? addressOf(parent) : frame.url();
}
