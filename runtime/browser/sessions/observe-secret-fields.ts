import type { BrowserContext, Page } from 'playwright-core';
import type { HiddenValues } from '../../../common/browser/hidden-values.ts';
import { secretFieldRules } from '../../../common/browser/secret-field-rules.ts';
import { pageScript } from '../../../common/in-page/page-script.ts';
import {
  isPageField,
  isSecretField,
  readSecretFields,
  watchSecretFields,
} from '../../../common/in-page/secret-fields.ts';
import { evaluateInFrames } from '../reading/evaluate-in-frames.ts';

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
export async function observeSecretFields(context: BrowserContext, hidden: HiddenValues): Promise<void> {
  await context.exposeFunction(reportName, (values: unknown, typing: unknown) =>
    hidden.learn(Array.isArray(values) ? values : null, typing === true),
  );
  await context.addInitScript(watcher);
  const frames = context.pages().flatMap((page) => page.frames());
  await Promise.allSettled(frames.map((frame) => frame.evaluate(watcher)));
}

/** What stands in the page's secret fields now. */
export async function readHiddenFields(page: Page, hidden: HiddenValues): Promise<void> {
  for (const values of await evaluateInFrames<unknown>(page, reader)) {
    hidden.learn(Array.isArray(values) ? values : null);
  }
}
